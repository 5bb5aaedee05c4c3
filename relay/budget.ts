import { dayOf } from '../src/wire/index.ts'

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
}

/** How much of something was taken lately, as a part of what may be: 1 is all of it. */
export interface Level {
  now(): number
  add(part: number): void
}

/** Below this nothing worth remembering was taken. */
const RESTED = 0.01

/** It fades, so whoever takes all the time stands high, and whoever takes now and then stands near 0. */
export class Fading implements Level {
  private part = 0
  private at: number

  constructor(private readonly ms: number, private readonly clock: () => number) {
    this.at = clock()
  }

  now(): number {
    const at = this.clock()
    if (at !== this.at) this.part *= Math.exp(-Math.max(0, at - this.at) / this.ms)
    this.at = at
    return this.part
  }

  add(part: number): void {
    this.part = this.now() + part
  }

  isRested(): boolean {
    return this.now() < RESTED
  }
}

/** Within so many days, UTC, today's included. */
export class OfDays implements Level {
  private readonly parts: [day: number, part: number][] = []

  constructor(private readonly days: number, private readonly clock: () => number) {}

  now(): number {
    const today = dayOf(this.clock())
    // The clock may have been set back.
    while (this.parts[0] && (this.parts[0][0] <= today - this.days || this.parts[0][0] > today)) this.parts.shift()
    return this.parts.reduce((sum, [, part]) => sum + part, 0)
  }

  add(part: number): void {
    this.now()
    const today = dayOf(this.clock())
    const last = this.parts.at(-1)
    if (last?.[0] === today) last[1] += part
    else this.parts.push([today, part])
  }

  isRested(): boolean {
    return !this.now()
  }
}
