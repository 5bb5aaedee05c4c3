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
const MAX_FROM_ONE = 4000
/** What is longer than most claims counts as several. */
const shareOf = (entry: Uint8Array): number => 1 + (entry.length >> 11)
/** A leader that checks for longer misses its own step. */
const PICK_S = 1.5
/** Older ones have lost their stamp. */
const MAX_AGE_S = 40 * 60

export const hasProof = (entry: Uint8Array): boolean =>
  entry[0] === ENTRY.payment || (entry[0] === ENTRY.claim && entry.length > PROOF_SIZE && new DataView(entry.buffer, entry.byteOffset).getUint32(3 + length(entry)) > PROOF_SIZE)
const length = (entry: Uint8Array): number => entry[1]! * 256 + entry[2]!

/** Whether entries may stand together in one block. */
export const fit = (entries: readonly Uint8Array[]): boolean =>
  entries.reduce((sum, { length }) => sum + length + 4, 0) <= MAX_BYTES && entries.filter(hasProof).length <= MAX_PROOFS

interface Waiting {
  entry: Uint8Array
  since: number
  /** The relay that told of it. Missing where it was given to this one, which keeps telling the next leaders until it has its place. */
  from: string | undefined
}

export class Pool {
  /** By id, oldest first. */
  readonly #waiting = new Map<string, Waiting>()
  /** By who told of them. */
  readonly #counts = new Map<string | undefined, number>()

  constructor(private readonly outcome: Outcome, private readonly now: () => number) {}

  /** Whether it is new here. */
  add(entry: Uint8Array, from?: string): boolean {
    const id = hex(entryId(entry))
    const known = this.#waiting.get(id)
    if (known) {
      if (!from && known.from) {
        this.#drop(id)
        this.#counts.set(from, (this.#counts.get(from) ?? 0) + shareOf(entry))
        this.#waiting.set(id, { ...known, from })
      }
      return false
    }
    const others = this.#counts.get(from) ?? 0
    // Whoever handed in what was given to this relay itself has a receipt for it.
    if ((from && others >= MAX_FROM_ONE) || !this.outcome.isOfUse(entry) || (from && !this.#hasRoom(others))) return false
    this.#counts.set(from, others + shareOf(entry))
    this.#waiting.set(id, { entry, since: this.now(), from })
    return true
  }

  /** A full pool lets go of an entry of whoever brought the most: some relays of one operator could else keep it full for ever. */
  #hasRoom(others: number): boolean {
    if (this.#waiting.size < MAX_WAITING) return true
    const [from, most] = [...this.#counts].reduce((a, b) => (b[0] && b[1] > a[1] ? b : a), [undefined, 0])
    if (others + 1 >= most) return false
    this.#drop([...this.#waiting].findLast(([, one]) => one.from === from)![0])
    return true
  }

  own(): Uint8Array[] {
    return [...this.#waiting.values()].filter(({ from }) => !from).map(({ entry }) => entry)
  }

  drop(ids: readonly string[]): void {
    for (const id of ids) this.#drop(id)
    for (const [id, { since }] of this.#waiting) {
      if (since > this.now() - MAX_AGE_S) break
      this.#drop(id)
    }
  }

  #drop(id: string): void {
    const known = this.#waiting.get(id)
    if (!known) return
    this.#waiting.delete(id)
    const others = this.#counts.get(known.from)! - shareOf(known.entry)
    if (others) this.#counts.set(known.from, others)
    else this.#counts.delete(known.from)
  }

  /** For a block of this step: keys first, since claims wait for them, then what the relays ask for, then all else by age. */
  async pick(slot: number, taken: ReadonlySet<string>): Promise<Uint8Array[]> {
    const { outcome } = this
    const until = this.now() + PICK_S
    const keys = outcome.keys().filter((key) => !taken.has(hex(entryId(key))))
    const picked: Uint8Array[] = []
    for (const key of keys) if (fit([...picked, key]) && (await outcome.isSound(key, slot))) picked.push(key)
    const found = new Set<Uint8Array>()
    for (const [id, { entry, from }] of inTurns([...this.#waiting])) {
      if (this.now() > until) break
      if (taken.has(id) || !fit([...picked, ...found, entry]) || !outcome.isOfUse(entry)) continue
      if (await outcome.isSound(entry, slot)) found.add(entry)
      // Whoever has it in good faith tells of it again.
      else if (from) this.#drop(id)
    }
    const byAge = [...this.#waiting.values()].flatMap(({ entry }) => (found.has(entry) ? [entry] : []))
    return [...picked, ...byAge.filter(isRoll), ...byAge.filter((entry) => !isRoll(entry))]
  }
}

const isRoll = (entry: Uint8Array): boolean => entry[0] === ENTRY.roll

/** Rolls, then the oldest of each relay that told of any, then the next one of each: nonsense from one takes no time from the others. */
function inTurns(waiting: readonly [string, Waiting][]): [string, Waiting][] {
  const counts = new Map<string, number>()
  const turns = waiting.map((one) => {
    const { entry, from = '' } = one[1]
    const turn = counts.get(from) ?? 0
    counts.set(from, turn + 1)
    return { one, turn: isRoll(entry) ? turn - MAX_WAITING : turn }
  })
  return turns.sort((a, b) => a.turn - b.turn).map(({ one }) => one)
}
