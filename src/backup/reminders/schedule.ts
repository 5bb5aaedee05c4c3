/** When a card may remind of a copy or a password: one a day, and never on the account's first. */
import { device } from '../../base/device.ts'
import { DAY_MS } from '../../base/time.ts'
import type { ValueName } from '../../base/values.ts'
import { run } from '../../state/run.ts'
import { acctAged, acctBorn, ageNow, BORN_KEY, bkFresh, bkQuietUntil, bkSnoozed, notedAt } from '../../store/index.ts'
import { hasVault, keyStore, keys } from '../../vault/index.ts'

const FIRST_LOOK = 'zelna_bk_first'
export const PW_SNOOZE = 'zelna_pw_snooze'
const PW_SNOOZE_MS = 14 * DAY_MS
export const SHOWN = { backup: 'zelna_bk_shown', password: 'zelna_pw_shown' } as const
export type Reminder = keyof typeof SHOWN

const stamp = (key: ValueName): void => void device.set(key, String(ageNow()))

export const noteShown = (card: Reminder): void => stamp(SHOWN[card])
export const pwSnooze = (): void => stamp(PW_SNOOZE)

/** An account from before the stamp is as old as the first look at it. */
function bkBorn(): number {
  if (acctBorn()) return notedAt(BORN_KEY)
  if (!notedAt(FIRST_LOOK)) stamp(FIRST_LOOK)
  return notedAt(FIRST_LOOK)
}

const noneToday = (at: number): boolean => Object.values(SHOWN).every((key) => at - notedAt(key) >= DAY_MS)

export const bkDue = (at: number): boolean => at - bkBorn() >= DAY_MS && !bkFresh(at) && !bkSnoozed(at) && noneToday(at)

/** A phone's own key store protects the account without one. */
export const pwWant = (): boolean => !keyStore.on() && run._stateLoaded && !!keys.vaultKey && !hasVault() && acctAged(false)
  && ageNow() - notedAt(PW_SNOOZE) >= PW_SNOOZE_MS

export const pwDue = (at: number): boolean => pwWant() && noneToday(at)

/** Of two that are due, the one that has waited longer. */
export function dueReminder(at: number, may: (card: Reminder) => boolean): Reminder | undefined {
  const backup = may('backup') && bkDue(at)
  const password = may('password') && pwDue(at)
  if (!backup || !password) return backup ? 'backup' : password ? 'password' : undefined
  const backupSince = Math.max(bkBorn() + DAY_MS, bkQuietUntil())
  const passwordSince = Math.max(acctBorn() + DAY_MS, notedAt(PW_SNOOZE) + PW_SNOOZE_MS)
  return passwordSince <= backupSince ? 'password' : 'backup'
}
