/**
 * How old the account is. On its first day nobody is nagged about backups and passwords, and one that is still empty may be
 * replaced without a question.
 */
import { device } from '../base/device.ts'
import { DAY_MS, now } from '../base/time.ts'
import type { ValueName } from '../base/values.ts'
import { SAVED_KEY, state } from '../state/state.ts'

/** Its creation time; missing for an account from before the stamp. */
export const BORN_KEY = 'zelna_born'

const numberAt = (key: ValueName): number => Number(device.get(key)) || 0

export const acctBorn = (): number => numberAt(BORN_KEY)

/** The clock for rules that count in days. A driven browser may set it ahead. */
export const ageNow = (): number => now() + (globalThis.navigator?.webdriver ? Math.trunc(numberAt('zelna_test_clock')) : 0)

/**
 * For reminders, which come so long after something. What lies ahead was noted before the clock was set back: it is as if nothing was,
 * or all would be silent until the clock has caught up.
 */
export function notedAt(key: ValueName): number {
  const at = parseInt(device.get(key) ?? '', 10) || 0
  return at > ageNow() ? 0 : at
}

/** At least a day old; `legacy` answers for an account without a stamp. */
export function acctAged(legacy: boolean): boolean {
  return acctBorn() ? ageNow() - notedAt(BORN_KEY) >= DAY_MS : legacy
}

/** Written for every account that can have names: nothing hangs on it while there are none. */
const NAMES_GROUND = ['nsMaster', 'nsPins', 'nsIdx', 'stemRoutes']
/** A start on a network with names also notes which one that is, in the list of the account's own. */
const neverNamed = ({ ns }: Record<string, unknown>): boolean => {
  const { next, names, away } = (ns ?? { next: 0, names: [] }) as { next?: unknown; names?: unknown; away?: unknown }
  return next === 0 && Array.isArray(names) && !names.length && !away
}

/** Nothing would be lost with it: no person, no note, no invite, no name and no money. */
export function freshEmpty(): boolean {
  const { contacts, invites, channels, groups, nsVault } = state
  return acctBorn() > 0
    && [invites, channels, groups].every((held) => Object.keys(held).length === 0)
    && Object.keys(nsVault).every((field) => field === 'ns' || NAMES_GROUND.includes(field)) && neverNamed(nsVault)
    && Object.entries(contacts).every(([key, contact]) => key === SAVED_KEY && contact.messages.length === 0)
}

/** Once a start: calls back a second after the account's first day, if that falls into the life of this page. */
export function ageTimerArm(onDay: () => void): void {
  const left = acctBorn() + DAY_MS - ageNow()
  if (acctBorn() && left > 0 && left <= DAY_MS) setTimeout(onDay, left + 1000)
}
