/*
 * Checks how long a "not now" and a finished copy keep the backup reminder quiet.
 */
import { expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { DAY_MS } from '../base/time.ts'
import { ageNow } from './age.ts'
import { bkFresh, bkSnoozed, bkSnoozeStep } from './copies.ts'

test('each "not now" buys more days of quiet, up to a week', () => {
  device.plug(memoryStore())
  // Probes lie just before and after 1, 3 and 7 days; the last one still quiet shows which step is
  // in force.
  const quietDays = () => [0, 0.9, 1.1, 2.9, 3.1, 6.9, 7.1].filter((days) => bkSnoozed(ageNow() + days * DAY_MS)).at(-1)
  const heard = [quietDays()]
  for (let time = 0; time < 4; time++) {
    bkSnoozeStep()
    heard.push(quietDays())
  }
  expect(heard).toEqual([undefined, 0.9, 2.9, 6.9, 6.9])
  // As an earlier version wrote it.
  device.set('zelna_bk_snooze', String(ageNow()))
  // Without a ":" there is no count to read, so it counts as one "not now": one day.
  expect(quietDays()).toBe(0.9)
})

test('a copy counts for thirty days', () => {
  device.plug(memoryStore())
  device.set('zelna_bk_last', String(ageNow()))
  expect([29, 31].map((days) => bkFresh(ageNow() + days * DAY_MS))).toEqual([true, false])
})
