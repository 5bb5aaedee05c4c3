/** Which operators show the newest block, and which lag behind it or show another. One alone cannot pass off yesterday's state. */
import { MINUTE_MS, now } from '../../base/time.ts'

const COUNTED_MS = 30 * MINUTE_MS
/** Blocks come every half minute: two behind is a minute. */
const LAG = 2
const GRACE_MS = 90_000
const MOST_OPERATORS = 256

interface Shown {
  height: number
  at: number
  isBehind: boolean
}

export class Heads {
  readonly #shown = new Map<string, Shown>()
  /** When a new highest block was first proved. */
  #firsts: { height: number; id: string; at: number }[] = []

  /** False for one that lags or forks. */
  show(operator: string, height: number, id: string): boolean {
    const known = this.#firsts.find((first) => first.height === height)
    const isFork = !!known && known.id !== id
    const isBehind = isFork || this.#firsts.some((first) => first.height > height + LAG && now() - first.at >= GRACE_MS)
    this.#shown.delete(operator)
    this.#shown.set(operator, { height, at: now(), isBehind })
    if (this.#shown.size > MOST_OPERATORS) this.#shown.delete(this.#shown.keys().next().value!)
    if (height > (this.#firsts.at(-1)?.height ?? -1)) this.#firsts = [...this.#firsts.slice(-63), { height, id, at: now() }]
    return !isBehind
  }

  /** Of those heard lately. */
  get agree(): { count: number; of: number } {
    const heard = [...this.#shown.values()].filter(({ at }) => now() - at <= COUNTED_MS)
    return { count: heard.filter(({ isBehind }) => !isBehind).length, of: heard.length }
  }
}
