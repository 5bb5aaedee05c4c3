/**
 * Blocks where one relay alone has enough weight to stand behind them: it makes them, and each is final at once. The others
 * carry out what it says.
 */
import { bytesEq, hex } from '../../src/base/bytes.ts'
import { signal } from '../../src/base/signal.ts'
import { span } from '../../src/base/time.ts'
import { ed25519Sign } from '../../src/core/index.ts'
import {
  blockId, checkCertificate, digest, entryId, GRID_S, isEnough, LINE_S, sealStatement, STEP_S, tableHash, weekOf, weightOf, writeCertificate,
} from '../../src/registry/index.ts'
import { decode, encode } from '../../src/wire/index.ts'
import { BLOCK, ENTRY, type Header, type Row } from '../../src/wire/names/index.ts'
import type { Keys } from '../keys.ts'
import { recordKey, type Store } from '../store.ts'
import { MAX_ENTRIES, number, tail, writtenBlock, type Message, type WrittenBlock } from './messages.ts'
import type { Block, Order, Outcome } from './order.ts'
import type { Peers } from './peers.ts'

const NONE = new Uint8Array(32)
const MAX_TAIL = 60_000
const LOOK_MS = 1000
/** What reached no block is given again, and who heard nothing asks. */
const AGAIN_S = 15
/** Others that were away catch up from these blocks. */
const KEEP_S = 86_400

/** The row that orders alone, if there is one. */
export const soloistOf = (rows: readonly Row[]): Row | undefined => rows.find(({ weight }) => isEnough(weight, weightOf(rows)))

export interface SoloHouse {
  outcome: Outcome
  peers: Peers
  keys: Keys
  store: Store
  genesisSlot: number
  /** Unix seconds. */
  now(): number
  trouble(error: unknown): void
  /** Takes the state of another relay, where its blocks do not reach back far enough. */
  copyState(from: Uint8Array): Promise<void>
}

export class Solo implements Order {
  readonly final = signal<Block>()
  readonly #pool = new Map<string, { entry: Uint8Array; givenAt: number }>()
  /** Those that the written state does not show yet, oldest first. */
  #blocks: Block[] = []
  #work: Promise<void> = Promise.resolve()
  #heardAt = 0
  #isStepping = false
  #timer: NodeJS.Timeout | undefined

  constructor(private readonly house: SoloHouse) {}

  /** Once whoever carries out blocks listens. */
  async start(): Promise<void> {
    const { outcome, store } = this.house
    for await (const some of store.between(blockKey(outcome.written.shown.number + 1), blockKey(0xffffffff), 2 ** 20)) {
      for (const [, value] of some) await this.#take(decode(writtenBlock, value.slice()))
    }
    this.#timer = setInterval(() => this.#tick(), span(LOOK_MS))
  }

  stop(): Promise<void> {
    clearInterval(this.#timer)
    return this.#work
  }

  give(entry: Uint8Array): void {
    const id = hex(entryId(entry))
    if (!this.#pool.has(id)) this.#pool.set(id, { entry, givenAt: 0 })
    this.#tick()
  }

  heard(message: Message, from: Uint8Array): Promise<Uint8Array | undefined> | undefined {
    if (message.kind === 'Entry' && this.#leads) void this.#admit(message.entry).catch(this.house.trouble)
    if (message.kind === 'Tail') return this.#tail(message.from)
    if (message.kind === 'Final' && bytesEq(from, this.#soloist.key)) void this.#do(() => this.#follow(message.block))
    return undefined
  }

  /** The newest block; at a start perhaps one whose entries are still to come. */
  get #tip(): Pick<Block, 'id' | 'header'> {
    return this.#blocks.at(-1) ?? this.house.outcome.written.line
  }
  /** What the next block follows on. */
  get #last(): { id: Uint8Array; number: number } {
    const last = this.#blocks.at(-1)
    return last ? { id: last.id, number: last.header.number } : this.house.outcome.written.shown
  }
  /** Of the table that signs the next block. */
  get #week(): number {
    const { flags, slot, week } = this.#tip.header
    return flags & BLOCK.turn ? weekOf(slot) : week
  }
  get #rows(): readonly Row[] {
    return this.house.outcome.table(this.#week)!
  }
  get #soloist(): Row {
    return soloistOf(this.#rows)!
  }
  get #leads(): boolean {
    return bytesEq(this.#soloist.key, this.house.keys.publicKey)
  }

  /** One after the other: each block follows on the one before. */
  #do(work: () => Promise<void>): Promise<void> {
    return (this.#work = this.#work.then(work).catch((error) => this.house.trouble(error)))
  }

  #tick(): void {
    const now = this.house.now()
    if (this.#leads) {
      if (this.#isStepping || now < this.#tip.header.slot + STEP_S) return
      this.#isStepping = true
      void this.#do(() => this.#lead(Math.floor(now / STEP_S) * STEP_S)).finally(() => (this.#isStepping = false))
      return
    }
    for (const [id, waiting] of this.#pool) {
      if (now - waiting.givenAt < AGAIN_S) continue
      waiting.givenAt = now
      if (this.house.outcome.isOfUse(waiting.entry)) this.house.peers.tell(this.#soloist.key, { kind: 'Entry', entry: waiting.entry })
      else this.#pool.delete(id)
    }
    if (now - this.#heardAt < LINE_S + AGAIN_S) return
    this.#heardAt = now
    void this.#do(() => this.#catchUp())
  }

  async #admit(entry: Uint8Array): Promise<void> {
    const { outcome, now } = this.house
    if (outcome.isOfUse(entry) && await outcome.isSound(entry, now())) this.give(entry)
  }

  async #lead(slot: number): Promise<void> {
    const { outcome, keys, genesisSlot, peers } = this.house
    const { id: parent, header: before } = this.#tip
    const height = Math.floor((slot - genesisSlot) / LINE_S)
    const isLine = height > before.height
    const isTurn = weekOf(slot) > this.#week
    const chosen = await this.#choose(slot)
    if (!isLine && !chosen.length && !outcome.isWaiting()) return

    const rows = this.#rows
    // Between lines nothing moves.
    const { roots, table } = isLine ? outcome.after(this.#blocks, slot, isTurn ? weekOf(slot) : undefined) : { roots: {}, table: undefined }
    const isGrid = isTurn || Math.floor(slot / GRID_S) > Math.floor(before.slot / GRID_S)
    const header: Header = {
      ...before, ...roots, flags: isLine ? BLOCK.line | (isGrid ? BLOCK.grid : 0) | (isTurn ? BLOCK.turn : 0) : 0, week: this.#week, height,
      number: before.number + 1, slot, parentSlot: before.slot, parent, table: tableHash(rows), nextTable: table ? tableHash(table) : NONE,
      entries: digest('entries', ...chosen),
    }
    const certificate = isLine
      ? writeCertificate(rows, new Map([[rows.findIndex(({ key }) => bytesEq(key, keys.publicKey)), ed25519Sign(keys.vote.secret, keys.vote.publicKey, sealStatement(blockId(header)))]]))
      : undefined
    const block = { header, entries: chosen, certificate }
    // On the disk first: a claim that others opened must stand where they saw it.
    await this.house.store.commit([{ key: blockKey(header.number), value: encode(writtenBlock, block) }])
    for (const { key } of this.#others()) peers.tell(key, { kind: 'Final', block })
    await this.#take(block)
    await this.#forget(slot)
  }

  /** Keys first, so that names are given soon, then all else by its age. */
  async #choose(slot: number): Promise<Uint8Array[]> {
    const { outcome } = this.house
    const chosen: Uint8Array[] = []
    let left = MAX_ENTRIES
    for (const entry of [...outcome.keys(), ...[...this.#pool.values()].map(({ entry }) => entry)]) {
      const isGood = entry[0] === ENTRY.key || (outcome.isOfUse(entry) && await outcome.isSound(entry, slot))
      if (!isGood) this.#pool.delete(hex(entryId(entry)))
      if (!isGood || entry.length + 4 > left) continue
      chosen.push(entry)
      left -= entry.length + 4
    }
    return chosen
  }

  async #follow(block: WrittenBlock): Promise<void> {
    this.#heardAt = this.house.now()
    const { number } = block.header
    if (number <= this.#last.number) return
    if (number > this.#last.number + 1) return this.#catchUp()
    await this.#take(block)
  }

  async #catchUp(): Promise<void> {
    for (;;) {
      const next = this.#last.number + 1
      const answer = await this.house.peers.ask(this.#soloist.key, { kind: 'Tail', from: next })
      const blocks = answer ? decode(tail, answer) : []
      if (blocks.length && blocks[0]!.header.number > next) {
        await this.house.copyState(this.#soloist.key)
        this.#blocks = []
        continue
      }
      for (const block of blocks) await this.#take(block)
      if (!blocks.length) return
    }
  }

  /** The next block, as it is final. */
  async #take({ header, entries, certificate }: WrittenBlock): Promise<void> {
    const { outcome } = this.house
    const last = this.#last
    if (header.number !== last.number + 1 || !bytesEq(header.parent, last.id)) throw new Error('a block that does not follow')
    const id = blockId(header)
    const block: Block = { id, header, entries, settled: header.number - 1 }
    if (header.flags & BLOCK.line) checkCertificate('block', outcome.table(header.week)!, id, certificate ?? NONE)
    const before = this.#blocks
    this.#blocks = [...before, block]
    for (const entry of entries) this.#pool.delete(hex(entryId(entry)))
    this.final.emit(block)
    if (!(header.flags & BLOCK.line)) return
    await outcome.certified(block, certificate!, before)
    const { number: shown } = outcome.written.shown
    this.#blocks = this.#blocks.filter((one) => one.header.number > shown)
  }

  async #tail(from: number): Promise<Uint8Array> {
    const blocks: WrittenBlock[] = []
    let left = MAX_TAIL
    for await (const some of this.house.store.between(blockKey(from), blockKey(0xffffffff), MAX_TAIL)) {
      for (const [, value] of some) {
        left -= value.length
        if (left < 0 && blocks.length) return encode(tail, blocks)
        blocks.push(decode(writtenBlock, value.slice()))
      }
    }
    return encode(tail, blocks)
  }

  async #forget(slot: number): Promise<void> {
    const first = this.#tip.header.number - KEEP_S / LINE_S
    if (first > 0 && slot % 3600 === 0) await this.house.store.clear(blockKey(0), blockKey(first))
  }

  #others(): Row[] {
    return this.#rows.filter(({ key }) => !bytesEq(key, this.house.keys.publicKey))
  }
}

const blockKey = (at: number): Uint8Array => recordKey('B', encode(number, at))
