/** Entries that wait for a block. */
import { hex } from '../../src/base/bytes.ts'
import { entryId } from '../../src/registry/index.ts'
import { ENTRY, PROOF_SIZE } from '../../src/wire/names/index.ts'
import type { Outcome } from './order.ts'

/** Of one block. With its header and a signature it fits one word between relays. */
const MAX_BYTES = 60_000
/** Each takes a noticeable moment to check. */
const MAX_PROOFS = 4
/** Whoever sends more is told to wait by then. */
const MAX_WAITING = 20_000
/** Older ones have lost their stamp. */
const MAX_AGE_S = 40 * 60

const hasProof = (entry: Uint8Array): boolean =>
  entry[0] === ENTRY.payment || (entry[0] === ENTRY.claim && entry.length > PROOF_SIZE && new DataView(entry.buffer, entry.byteOffset).getUint32(3 + length(entry)) > PROOF_SIZE)
const length = (entry: Uint8Array): number => entry[1]! * 256 + entry[2]!

/** Whether entries may stand together in one block. */
export const fit = (entries: readonly Uint8Array[]): boolean =>
  entries.reduce((sum, { length }) => sum + length + 4, 0) <= MAX_BYTES && entries.filter(hasProof).length <= MAX_PROOFS

interface Waiting {
  entry: Uint8Array
  since: number
  /** Given to this relay, which keeps telling the next leaders until the entry has its place. */
  isOwn: boolean
}

export class Pool {
  /** By id, oldest first. */
  readonly #waiting = new Map<string, Waiting>()

  constructor(private readonly outcome: Outcome, private readonly now: () => number) {}

  /** Whether it is new here. */
  add(entry: Uint8Array, isOwn: boolean): boolean {
    const id = hex(entryId(entry))
    const known = this.#waiting.get(id)
    if (known) {
      known.isOwn ||= isOwn
      return false
    }
    if (this.#waiting.size >= MAX_WAITING || !this.outcome.isOfUse(entry)) return false
    this.#waiting.set(id, { entry, since: this.now(), isOwn })
    return true
  }

  own(): Uint8Array[] {
    return [...this.#waiting.values()].filter(({ isOwn }) => isOwn).map(({ entry }) => entry)
  }

  drop(ids: readonly string[]): void {
    for (const id of ids) this.#waiting.delete(id)
    for (const [id, { since }] of this.#waiting) {
      if (since > this.now() - MAX_AGE_S) break
      this.#waiting.delete(id)
    }
  }

  /** For a block of this step: keys first, since claims wait for them, then what the relays ask for, then all else by age. */
  async pick(slot: number, taken: ReadonlySet<string>): Promise<Uint8Array[]> {
    const isRoll = (entry: Uint8Array): boolean => entry[0] === ENTRY.roll
    const waiting = [...this.#waiting].flatMap(([id, { entry }]) => (taken.has(id) || !this.outcome.isOfUse(entry) ? [] : [entry]))
    const keys = this.outcome.keys().filter((key) => !taken.has(hex(entryId(key))))
    const picked: Uint8Array[] = []
    for (const entry of [...keys, ...waiting.filter(isRoll), ...waiting.filter((one) => !isRoll(one))]) {
      if (fit([...picked, entry]) && (await this.outcome.isSound(entry, slot))) picked.push(entry)
    }
    return picked
  }
}
