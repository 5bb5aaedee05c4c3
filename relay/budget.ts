import { dayOf } from '../src/wire/index.ts'

/** So much a day, from one midnight to the next, UTC. */
export class DayBudget {
  private taken = 0
  private day = 0

  constructor(private readonly amount: number, private readonly clock: () => number) {}

  /** False when too little is left today; then nothing is taken. */
  take(amount = 1): boolean {
    if (this.isFull) this.day = dayOf(this.clock())
    if (this.taken + amount > this.amount) return false
    this.taken += amount
    return true
  }

  get isFull(): boolean {
    if (this.day !== dayOf(this.clock())) this.taken = 0
    return !this.taken
  }
}

/** So much a second, saved up for at most one burst. Costs a few numbers, so every connection can have one. */
export class Budget {
  private left: number
  private at: number

  constructor(private readonly perSecond: number, private readonly clock: () => number, private readonly burst = perSecond) {
    this.left = burst
    this.at = clock()
  }

  /** False when too little is left; then nothing is taken. */
  take(amount = 1): boolean {
    const now = this.clock()
    // A clock that is set back must not dry the budget up.
    const passed = Math.max(0, now - this.at)
    this.at = now
    this.left = Math.min(this.burst, this.left + (passed / 1000) * this.perSecond)
    if (this.left < amount) return false
    this.left -= amount
    return true
  }

  /** Nothing was taken lately: it may be forgotten and made anew. */
  get isFull(): boolean {
    return this.left + (Math.max(0, this.clock() - this.at) / 1000) * this.perSecond >= this.burst
  }
}
