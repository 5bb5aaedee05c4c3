import { beforeEach, expect, it, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { DAY_MS } from '../../base/time.ts'
import { clearRun, run } from '../../state/run.ts'
import { ageNow, bkCopied, bkSnoozeStep, BORN_KEY } from '../../store/index.ts'
import { keys, noteBinding, setHeader } from '../../vault/index.ts'
import { dueReminder, noteShown, pwSnooze } from './schedule.ts'

const both = (): boolean => true
const dueIn = (days: number, may = both): string | undefined => dueReminder(ageNow() + days * DAY_MS, may)
const bornDaysAgo = (days: number): void => void device.set(BORN_KEY, String(ageNow() - days * DAY_MS))

beforeEach(() => {
  device.plug(memoryStore())
  clearRun()
  run._stateLoaded = true
  keys.vaultKey = new Uint8Array(32)
  setHeader(null)
})

it('reminds of a copy from the second day on, for an old account too, and a month after the last one', () => {
  const ofBackup = (days: number) => dueIn(days, (card?: string) => card === 'backup')
  expect([ofBackup(0.9), ofBackup(1.1)]).toEqual([undefined, 'backup'])
  bornDaysAgo(0)
  expect([ofBackup(0.9), ofBackup(1.1)]).toEqual([undefined, 'backup'])
  bkSnoozeStep()
  bkSnoozeStep()
  expect([ofBackup(2.9), ofBackup(3.1)]).toEqual([undefined, 'backup'])
  bkCopied()
  expect([ofBackup(29.9), ofBackup(30.1)]).toEqual([undefined, 'backup'])
})

it('reminds anew once the account hangs on the key of its phone: only a copy brings it back from there', () => {
  const ofBackup = (days: number) => dueIn(days, (card?: string) => card === 'backup')
  bornDaysAgo(20)
  bkCopied()
  expect(ofBackup(1)).toBeUndefined()
  noteBinding(keys.vaultKey!, { v: 1, id: 'a', kcv: 'b', lvl: 'tee' })
  device.set('zelna_ks_at', String(ageNow() + 1))
  expect(ofBackup(1)).toBe('backup')
})

it('shows one card a day, first the one that has waited longer', () => {
  bornDaysAgo(20)
  expect(dueIn(0)).toBe('password')
  noteShown('password')
  expect([dueIn(0.9), dueIn(1.1)]).toEqual([undefined, 'password'])
  pwSnooze()
  expect([dueIn(0.9), dueIn(1.1)]).toEqual([undefined, 'backup'])
})

it('reminds again after the clock was a year ahead and somebody put it right', () => {
  vi.useFakeTimers({ now: Date.now() + 365 * DAY_MS })
  bornDaysAgo(0)
  for (const note of [bkCopied, bkSnoozeStep, pwSnooze, () => noteShown('backup')]) note()
  vi.useRealTimers()
  expect((['backup', 'password'] as const).map((card) => dueIn(0, (other?: string) => other === card))).toEqual(['backup', 'password'])
})

it('asks for no password where there is one, and before the account was a day old', () => {
  const ofPassword = () => dueIn(0, (card?: string) => card === 'password')
  bornDaysAgo(0.5)
  expect(ofPassword()).toBeUndefined()
  bornDaysAgo(2)
  expect(ofPassword()).toBe('password')
  setHeader({ enc: 1, mode: 'pass', salt: '00', blob: '' } as never)
  expect(ofPassword()).toBeUndefined()
})
