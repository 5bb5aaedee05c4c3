/** When the account was last copied to a file, and how long its owner wants to hear nothing of it. */
import { device } from '../base/device.ts'
import { DAY_MS } from '../base/time.ts'
import { ageNow } from './age.ts'

const LAST_COPY = 'zelna_bk_last'
const SNOOZE = 'zelna_bk_snooze'
const STALE_MS = 30 * DAY_MS
/** Days of quiet after the first, the second, and every later "not now". */
const STEPS = [1, 3, 7] as const

function snooze(): { at: number; times: number } {
  const [at, times] = (device.get(SNOOZE) ?? '').split(':').map(Number)
  return at ? { at, times: Math.max(1, times || 1) } : { at: 0, times: 0 }
}

export function bkFresh(at: number): boolean {
  const last = Number(device.get(LAST_COPY)) || 0
  return last > 0 && at - last < STALE_MS
}

export function bkSnoozed(at: number): boolean {
  const { at: since, times } = snooze()
  return times > 0 && at - since < STEPS[Math.min(times, 3) - 1]! * DAY_MS
}

export const bkSnoozeStep = (): unknown => device.set(SNOOZE, `${ageNow()}:${snooze().times + 1}`)
