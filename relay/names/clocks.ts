/**
 * Whether the clock of this machine fits those of the others. Whoever is off by more than a part of a step counts as away, and
 * would not notice: its names stay readable, only its votes come too late.
 */

/** A proposal leaves when its step begins. */
const FITTING_S = [-2, 4] as const
/** Words that piled up while a machine slept are late too, but only once. */
const LASTING_S = 60
const AGAIN_S = 3600
const LEAST = 3

export class Clocks {
  /** Of each leader's last proposal, the seconds from the beginning of its step until it came. */
  readonly #late = new Map<string, number>()
  #oddSince: number | undefined
  #heardAt = 0
  #tellAgainAt = 0

  /** What the operator should know, once an hour. */
  heard(leader: string, slot: number, now: number): string | undefined {
    if (now - this.#heardAt > LASTING_S) {
      // It slept, or was alone: what was odd before says nothing of now.
      this.#late.clear()
      this.#oddSince = undefined
    }
    this.#heardAt = now
    this.#late.set(leader, now - slot)
    if (this.#late.size < LEAST) return undefined
    // A few may lie, or have wrong clocks themselves.
    const late = [...this.#late.values()].sort((a, b) => a - b)[this.#late.size >> 1]!
    if (late >= FITTING_S[0] && late <= FITTING_S[1]) {
      this.#oddSince = undefined
      return undefined
    }
    this.#oddSince ??= now
    if (now - this.#oddSince < LASTING_S || now < this.#tellAgainAt) return undefined
    this.#tellAgainAt = now + AGAIN_S
    const seconds = Math.round(Math.abs(late))
    return late < 0 ? `the clock of this machine is ${seconds} s behind those of the other relays: its votes do not count until it is set`
      : `the clock of this machine is ${seconds} s ahead of those of the other relays, or their words come that late: its votes do not count meanwhile`
  }
}
