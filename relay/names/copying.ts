/**
 * A relay that lacks more than the last blocks takes the state of another one. It believes nothing of it: signers stand behind
 * the tables and the newest line block, and every part is checked against that block.
 */
import { bytesEq } from '../../src/base/bytes.ts'
import {
  aboveRow, blockId, bookHash, bucketHash, checkCertificate, compareKeys, Refusal, stateHash, tableHash, weekOf,
} from '../../src/registry/index.ts'
import { grow, noteHash, plainHash, rootOf, sealedLeaf } from '../../src/registry/money/index.ts'
import { decode, encode, type Field } from '../../src/wire/index.ts'
import { BLOCK, decodeWhole, header, turnAnswer, type Header } from '../../src/wire/names/index.ts'
import { buckets, head, leavesPart, MAX_ENTRIES, MAX_LEAVES, restPart, type Message } from './messages.ts'
import { MoneyDraft } from './money/draft.ts'
import type { Peers } from './peers.ts'
import { restHash, writeRest } from './rest.ts'
import { weekAfter, type State } from './state.ts'

const ROW = 256
/** Buckets asked for at once: as many come as fit. */
const AT_ONCE = 256
const MAX_REST = 128 * 2 ** 20
/** The other relay goes on meanwhile. Each time less is left. */
const MAX_ROUNDS = 50
/** One that answers a byte at a time would keep this relay from signing for years. Names that came stay, and the next relay gives the rest. */
const MAX_MS = 600_000

// What is given

export async function partOf(state: State, message: Message): Promise<Uint8Array | undefined> {
  await state.settled()
  if (!state.isWhole) return undefined
  switch (message.kind) {
    case 'Head': return encode(head, { header: state.head.block, certificate: state.head.certificate })
    case 'Turn': return state.turn(message.week)
    case 'Row': return state.row(message.group)
    case 'Book': return state.book
    case 'Rest': {
      const whole = writeRest(state.rest)
      return encode(restPart, { head: state.head.id, size: whole.length, bytes: whole.subarray(message.from, message.from + MAX_ENTRIES) })
    }
    case 'Leaves': return encode(leavesPart, state.money.since(message.notes, message.nullifiers, MAX_LEAVES))
    case 'Buckets': {
      const some: { bucket: number; names: ReturnType<State['names']> }[] = []
      let left = MAX_ENTRIES
      for (const bucket of message.buckets) {
        const names = state.names(bucket)
        left -= names.reduce((sum, { state }) => sum + state.length + 36, 8)
        if (left < 0) break
        some.push({ bucket, names })
      }
      return encode(buckets, some)
    }
    default: return undefined
  }
}

// What is taken

class Copy {
  readonly #until: number

  constructor(private readonly state: State, private readonly peers: Peers, private readonly from: Uint8Array, private readonly now: () => number) {
    this.#until = now() + MAX_MS
  }

  async run(): Promise<void> {
    const { state } = this
    await this.#walk()
    for (let round = 0; round < MAX_ROUNDS; round++) {
      const { header: block, certificate } = await this.#ask({ kind: 'Head' }, head)
      const isNewer = block.height > state.head.block.height
      if (!isNewer && state.isWhole) return
      const rows = state.table(block.week)
      if (!rows || !bytesEq(block.chain, state.chain)) throw new Refusal('copy', 'Chain')
      // The first block of all needs nobody's word.
      if (!bytesEq(blockId(block), state.head.id) || block.height) checkCertificate('copy', rows, blockId(block), certificate)
      await this.#takeNames(block)
      if (!bytesEq(aboveRow(state.row()), block.namesRoot)) continue
      const rest = block.height ? await this.#rest(block) : writeRest(state.rest)
      const book = rest && (bytesEq(bookHash(state.book), block.book) ? state.book : await this.#whole({ kind: 'Book' }))
      const money = book && (await this.#money(block))
      // The week may have ended since the walk.
      if (!state.table(weekAfter(block))) await this.#walk()
      if (!state.table(weekAfter(block))) continue
      if (money && bytesEq(bookHash(book), block.book)) return state.adopt(block, certificate.slice(), rest, book, money)
    }
    throw new Refusal('copy', 'Moving')
  }

  /** From table to table: each week's signers name the next. */
  async #walk(): Promise<void> {
    const { state } = this
    for (let { week } = state; ;) {
      const answer = await this.peers.ask(this.from, { kind: 'Turn', week })
      if (!answer) return
      const { header: bytes, certificate, rows } = decodeWhole(turnAnswer, answer)
      const block = decode(header, bytes)
      const isTurn = block.week === week && (block.flags & BLOCK.turn) !== 0 && weekOf(block.slot) > week && bytesEq(block.chain, state.chain)
      if (!isTurn || !bytesEq(tableHash(rows), block.nextTable)) throw new Refusal('copy', 'Turn')
      checkCertificate('copy', state.table(week)!, blockId(block), certificate)
      await state.adoptTurn(answer)
      week = weekOf(block.slot)
    }
  }

  /** What the other relay changed since `block` does not fit it and is left for the next round. */
  async #takeNames(block: Header): Promise<void> {
    const { state } = this
    const theirs = await this.#whole({ kind: 'Row' })
    if (theirs.length !== ROW * 32 || !bytesEq(aboveRow(theirs), block.namesRoot)) return
    const ours = state.row()
    for (let group = 0; group < ROW; group++) {
      const above = theirs.subarray(group * 32, group * 32 + 32)
      if (bytesEq(above, ours.subarray(group * 32, group * 32 + 32))) continue
      const below = await this.#whole({ kind: 'Row', group })
      if (below.length !== ROW * 32 || !bytesEq(aboveRow(below), above)) return
      const own = state.row(group)
      const hashes = new Map<number, Uint8Array>()
      for (let i = 0; i < ROW; i++) {
        const hash = below.subarray(i * 32, i * 32 + 32)
        if (!bytesEq(hash, own.subarray(i * 32, i * 32 + 32))) hashes.set(group * ROW + i, hash)
      }
      await this.#takeBuckets(hashes)
    }
  }

  async #takeBuckets(hashes: Map<number, Uint8Array>): Promise<void> {
    while (hashes.size) {
      const asked = [...hashes.keys()].slice(0, AT_ONCE)
      const given = (await this.#ask({ kind: 'Buckets', buckets: asked }, buckets)).filter(({ bucket }) => hashes.has(bucket))
      if (!given.length) return
      const good = given.filter(({ bucket, names }) => {
        const leaves = names.map(({ mapKey, state }) => ({ mapKey, hash: stateHash(state) }))
        const isSorted = leaves.every(({ mapKey }, i) => i === 0 || compareKeys(leaves[i - 1]!.mapKey, mapKey) < 0)
        return isSorted && bytesEq(hashes.get(bucket), bucketHash(leaves))
      })
      await this.state.replace(new Map(good.map(({ bucket, names }) => [bucket, names])))
      for (const { bucket } of given) hashes.delete(bucket)
    }
  }

  /** All that was paid since, up to just this block. */
  async #money(block: Header): Promise<MoneyDraft | undefined> {
    const { money } = this.state
    const draft = new MoneyDraft(money)
    let { notes, sealed, nullifiers } = money.edges
    for (;;) {
      const missing = block.notesSize - notes.size
      const isSpent = () => bytesEq(rootOf(plainHash(), nullifiers), block.nullifiersRoot)
      if (missing <= 0 && isSpent()) {
        return bytesEq(rootOf(noteHash(), notes), block.notesRoot) && bytesEq(rootOf(plainHash(), sealed), block.encRoot) ? draft : undefined
      }
      const given = await this.#ask({ kind: 'Leaves', notes: notes.size, nullifiers: nullifiers.size }, leavesPart)
      const some = given.notes.slice(0, Math.max(0, missing)).map((leaf) => ({ commitment: leaf.slice(0, 32), sealed: leaf.slice(32) }))
      draft.notes.push(...some)
      notes = grow(noteHash(), notes, some.map(({ commitment }) => commitment))
      sealed = grow(plainHash(), sealed, some.map((note) => sealedLeaf(note.sealed)))
      // Only the root tells where this block's end.
      const before = nullifiers.size
      for (const nullifier of given.nullifiers) {
        if (isSpent()) break
        draft.nullifiers.push(nullifier.slice())
        nullifiers = grow(plainHash(), nullifiers, [nullifier.slice()])
      }
      // Each payment spends two notes and makes two.
      if ((!some.length && nullifiers.size === before) || nullifiers.size > block.notesSize) return undefined
    }
  }

  async #rest(block: Header): Promise<Uint8Array | undefined> {
    const parts: Uint8Array[] = []
    for (let at = 0, size = 1; at < size;) {
      const part = await this.#ask({ kind: 'Rest', from: at }, restPart)
      if (!bytesEq(part.head, blockId(block)) || !part.bytes.length || part.size > MAX_REST) return undefined
      parts.push(part.bytes)
      at += part.bytes.length
      size = part.size
    }
    const whole = Uint8Array.from(Buffer.concat(parts))
    return bytesEq(restHash(whole), block.rest) ? whole : undefined
  }

  async #ask<T>(message: Message, field: Field<T>): Promise<T> {
    return decode(field, await this.#whole(message))
  }

  async #whole(message: Message): Promise<Uint8Array> {
    if (this.now() > this.#until) throw new Refusal('copy', 'Slow')
    const answer = await this.peers.ask(this.from, message)
    if (!answer) throw new Refusal('copy', 'Silent')
    return answer
  }
}

/** Brings the state to the newest line that the other relay can prove. Nothing else may write to it meanwhile. */
export const copyState = (state: State, peers: Peers, from: Uint8Array, now = Date.now): Promise<void> => new Copy(state, peers, from, now).run()
