/** When the account was last copied to a file, and how long its owner wants to hear nothing of it. */
import { device } from '../base/device.ts'
import { DAY_MS, now } from '../base/time.ts'
import { keys, ksOf } from '../vault/index.ts'
import { ageNow, notedAt } from './age.ts'

const LAST_COPY = 'zelna_bk_last'
const SNOOZE = 'zelna_bk_snooze'
const BOUND_AT = 'zelna_ks_at'
const STALE_MS = 30 * DAY_MS
/** Days of quiet after the first, the second, and every later "not now". */
const STEPS = [1, 3, 7] as const

export function bkSnooze(): { at: number; times: number } {
  const [at, times] = [notedAt(SNOOZE), Number(device.get(SNOOZE)?.split(':')[1])]
  return at ? { at, times: Math.max(1, times || 1) } : { at: 0, times: 0 }
}

/** The last complete one; 0: there was none. */
export const bkLastCopy = (): number => Number(device.get(LAST_COPY)) || 0
/** From now on the account opens by the key of this phone alone. */
export const bkBound = (): unknown => device.set(BOUND_AT, String(now()))
/** Whoever loses that key needs a copy made since: an older one is as good as none. */
export const hasCopy = (): boolean => bkLastCopy() > 0 && (!ksOf(keys.vaultKey) || bkLastCopy() >= (Number(device.get(BOUND_AT)) || 0))
const staleAt = (): number => (hasCopy() ? notedAt(LAST_COPY) + STALE_MS : 0)
function snoozedUntil(): number {
  const { at, times } = bkSnooze()
  return times && at + STEPS[Math.min(times, 3) - 1]! * DAY_MS
}

export const bkFresh = (at: number): boolean => at < staleAt()
export const bkSnoozed = (at: number): boolean => at < snoozedUntil()
/** From when on the reminder was due, as far as copies and "not now" tell. */
export const bkQuietUntil = (): number => Math.max(staleAt(), snoozedUntil())

export const bkSnoozeStep = (): unknown => device.set(SNOOZE, `${ageNow()}:${bkSnooze().times + 1}`)
/** A complete copy is out: nobody is reminded for a month. */
export function bkCopied(): void {
  device.set(LAST_COPY, String(ageNow()))
  device.remove(SNOOZE)
}
