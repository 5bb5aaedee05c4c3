/** After an absence: how far back the home relays reach, which elder relays to ask, and when a text goes again. */
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../base/time.ts'
import { randomFraction } from './binding.ts'
import { shuffled } from './shuffle.ts'

/** The most days that relays of storage levels 1, 2 and 3 keep mail; no envelope lives longer than the last. */
const KEPT_DAYS = [30, 60, 97] as const
const HIGHEST = KEPT_DAYS.length

const keptDays = (level: number): number => KEPT_DAYS[Math.min(Math.max(Math.trunc(level) || 1, 1), HIGHEST) - 1]!

/** The lowest storage level whose relays may still hold mail of this age. */
export function levelKeeping(days: number): number {
  const index = KEPT_DAYS.findIndex((kept) => days <= kept)
  return index < 0 ? HIGHEST : index + 1
}

/** A wait with this mean: nothing in one moment tells about the next. */
export const randomWait = (meanMs: number): number => -Math.log(1 - randomFraction()) * meanMs

/** What a relay says of itself counts only as far as its level in the catalogue bears it out. */
export const mail2_keep_d = (stated_d: number, catalog_tier: number): number => Math.min(stated_d, keptDays(catalog_tier))

/** 0 while the home relays still hold all that came during the absence. */
export const mail2_elder_tier = (away_ms: number, keep_d: number): number =>
  away_ms > keep_d * DAY_MS ? levelKeeping(away_ms / DAY_MS) : 0

const FAMILY_SIZE = 8
const ELDERS = 2
/** A relay of the first level keeps no more than the home relays do. */
const LEAST_ELDER_LEVEL = 2

/** Two relays of one family may be one operator, who would see both halves. */
export function mail2_pick_elders(groups: Uint8Array, levels: Uint8Array, need: number): Uint32Array {
  if (groups.length !== levels.length * FAMILY_SIZE) throw new RangeError('core: families and levels differ in number')
  const family = (row: number) => groups.subarray(row * FAMILY_SIZE, (row + 1) * FAMILY_SIZE).join()
  const picked = new Map<string, number>()
  for (const row of shuffled(levels.keys())) {
    if (picked.size === ELDERS) break
    if (levels[row]! >= Math.max(need, LEAST_ELDER_LEVEL) && !picked.has(family(row))) picked.set(family(row), row)
  }
  return Uint32Array.from(picked.values())
}

/** Every call at its own moment: an elder relay must not see which mailboxes belong together. */
export function mail2_elder_schedule(n: number): Float64Array {
  const plan = new Float64Array(n * 2)
  let delay = 0
  shuffled(Array(n).keys()).forEach((call, i) => {
    delay += Math.min(randomWait(MINUTE_MS), 10 * MINUTE_MS)
    plan.set([call, delay], i * 2)
  })
  return plan
}

const RESEND_DAYS = [1, 7, 14]

/** Counted from the first send; but a text that is older than that still rests a day between two resends. */
export function mail2_next_resend(first_ms: number, last_ms: number, tries: number): number {
  const days = RESEND_DAYS[tries]
  return days === undefined ? -1 : Math.max(first_ms + days * DAY_MS, last_ms + DAY_MS)
}

/** What fell due while offline is spread over half a day: never all at once. */
export const mail2_missed_resend = (_due_ms: number, online_ms: number): number => online_ms + randomFraction() * 12 * HOUR_MS
