/**
 * What to say of a key that doesn't answer. Phones lose keys, and more often only seem to: nothing that could cost the
 * account is offered before two starts of the app have seen the same trouble.
 */
import { device } from '../base/device.ts'
import { now } from '../base/time.ts'
import type { ValueName } from '../base/values.ts'
import { ksCall, type Answer } from './key-store.ts'

const VAULT_LOST = 'zelna_ks_lost'
export const DEV_LOST = 'zelna_dev_lost'
const LOST_CODES = ['absent', 'mismatch', 'invalid']
export const isLost = (code: unknown): boolean => LOST_CODES.includes(String(code))

interface Note {
  n: number
  /** The start of the app that was counted last. */
  proc: string
  code: string
  at: number
}

/** What the key store said at this start, where it was no key. */
export const atStart = { trouble: null as string | null }

/** Which start of the app this is; a reload of the page is none. */
let thisStart = ''
export function noteStart({ proc }: Answer): void {
  if (typeof proc === 'string') thisStart = proc
}

/** On how many starts of the app a key gave trouble. */
export function countLost(code: string, key: ValueName = VAULT_LOST): number {
  let before: Partial<Note> = {}
  try {
    before = JSON.parse(device.get(key) ?? '{}') as Partial<Note>
  } catch {
    // Counts from the beginning.
  }
  const again = thisStart !== '' && before.proc === thisStart
  const n = (before.n ?? 0) + (again ? 0 : 1)
  device.set(key, JSON.stringify({ n, proc: thisStart, code, at: now() } satisfies Note))
  return n
}
export const foundAgain = (key: ValueName = VAULT_LOST): void => device.remove(key)

/** The words for the panel, and whether restoring and deleting may be offered. */
export async function verdictOn(code: string): Promise<{ msg: string; lost: boolean }> {
  if (code === 'unavailable') return { msg: 'ks.unavail', lost: false }
  if (!thisStart) noteStart(await ksCall('ksProbe', { id: '-', kcv: '-' }).catch((): Answer => ({})))
  const lost = countLost(code) >= 2
  if (isLost(code)) return { msg: lost ? 'ks.lost' : 'ks.lostFirst', lost }
  return { msg: lost ? 'ks.busyLong' : 'ks.busy', lost }
}
