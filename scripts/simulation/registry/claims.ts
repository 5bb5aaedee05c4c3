/**
 * A small registry to agree on: claims that nobody can read before their place is final, and the keys that open them. Its root is
 * a digest of all blocks that were carried out, so whoever carried out others has another one.
 */
import { hex } from '../../../src/base/bytes.ts'
import { digest } from '../../../src/registry/index.ts'
import { ENTRY, type Row } from '../../../src/wire/names/index.ts'
import { isTurn, weekAbove } from '../../../relay/names/blocks.ts'
import { OtherState, type Block, type Outcome, type Written } from '../../../relay/names/order.ts'

const CLAIM_BYTES = 15
const KEY_BLOCKS = 12

export const claimOf = (number: number): Uint8Array => entryOf(ENTRY.claim, number)
const entryOf = (type: number, number: number): Uint8Array => {
  const entry = new Uint8Array(CLAIM_BYTES)
  entry[0] = type
  new DataView(entry.buffer).setFloat64(7, number)
  return entry
}
export const numberOf = (entry: Uint8Array): number => new DataView(entry.buffer, entry.byteOffset).getFloat64(7)

export interface State {
  written: Written
  root: Uint8Array
  /** The week that signs, with its rows; earlier ones stay known. */
  tables: ReadonlyMap<number, readonly Row[]>
}

/** What all relays of a play share: who signs in which week, and which claims may be opened. */
export interface Ground {
  tableOf(week: number): readonly Row[]
  /** Whether enough holders have shown their shares. */
  isOpen(claim: number): boolean
}

export class Claims implements Outcome {
  /** Claims whose place is final, with the number of the block, until their key has its own place. */
  readonly #open = new Map<number, number>()
  #last = 0

  constructor(public state: State, private readonly ground: Ground, private readonly save: (state: State) => Promise<void>) {}

  get written(): Written {
    return this.state.written
  }
  table(week: number): readonly Row[] | undefined {
    return this.state.tables.get(week)
  }

  onFinal({ header, entries }: Block): void {
    this.#last = header.number
    for (const entry of entries) {
      if (entry[0] === ENTRY.claim) this.#open.set(numberOf(entry), header.number)
      else this.#open.delete(numberOf(entry))
    }
    for (const [claim, number] of this.#open) if (number < this.#last - KEY_BLOCKS) this.#open.delete(claim)
  }

  after(blocks: readonly Block[], _slot: number, turn?: number): ReturnType<Outcome['after']> {
    const rest = this.#root(blocks)
    const { namesRoot, names, notesRoot, notesSize, encRoot, nullifiersRoot } = this.state.written.line.header
    return {
      roots: { book: this.#book(turn), namesRoot, names, rest, notesRoot, notesSize, encRoot, nullifiersRoot },
      ...(turn !== undefined && { table: this.ground.tableOf(turn) }),
    }
  }

  async isSound(entry: Uint8Array): Promise<boolean> {
    return entry.length === CLAIM_BYTES
  }
  isOfUse(): boolean {
    return true
  }
  keys(): readonly Uint8Array[] {
    return [...this.#open.keys()].filter((claim) => this.ground.isOpen(claim)).map((claim) => entryOf(ENTRY.key, claim))
  }
  isWaiting(): boolean {
    return this.#open.size > 0
  }

  async certified(line: Block, certificate: Uint8Array, blocks: readonly Block[]): Promise<void> {
    const { written: { shown }, tables } = this.state
    const root = this.#root(blocks)
    const isSame = hex(root) === hex(line.header.rest) && hex(this.#book(isTurn(line) ? weekAbove(line) : undefined)) === hex(line.header.book)
    if (!isSame) throw new OtherState('the certified state is another one')
    const week = Math.floor(line.header.slot / 604_800)
    const last = blocks.at(-1)
    const next: State = {
      written: { line, certificate, shown: last && last.header.number > shown.number ? { id: last.id, number: last.header.number } : shown },
      root, tables: tables.has(week) ? tables : new Map([...tables, [week, this.ground.tableOf(week)]]),
    }
    await this.save(next)
    this.state = next
  }

  /** By what another relay has proven. */
  async replace(state: State): Promise<void> {
    if (state.written.line.header.height <= this.written.line.header.height) return
    await this.save(state)
    this.state = state
  }

  /** Where the relays are: each turn says it anew, and until it is written the disk shows the last one. */
  #book(turn: number | undefined): Uint8Array {
    return turn === undefined ? this.written.line.header.book : digest('book', Uint8Array.of(turn, turn >> 8))
  }

  #root(blocks: readonly Block[]): Uint8Array {
    const { written: { shown }, root } = this.state
    return blocks.filter(({ header }) => header.number > shown.number).reduce((sum, { id, settled }) => digest('rest', sum, id, new Uint8Array([settled, settled >> 8])), root)
  }
}
