import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { coreInit, set_delivery_v2 } from '../../core/index.ts'
import { COVER_PAD, SESSION_POLL_PAD } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import { m2Load } from '../mail/state.ts'
import { m2Tick } from '../upkeep/tick.ts'
import { answerPad, noteWhatWaits, olderMailWaits } from './absence.ts'
import type { WindowPlan } from './plan.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

beforeAll(async () => {
  await coreInit()
  set_delivery_v2(true)
  vi.useFakeTimers()
})
afterEach(() => {
  vi.advanceTimersByTime(DAY)
  noteWhatWaits([])
})

test.each([
  ['half an hour', HOUR / 2, 0],
  ['two hours', 2 * HOUR, 1],
  ['a week', 7 * DAY, 7],
  ['a year', 365 * DAY, 20],
])('after %s larger answers are asked for, for as long as the absence says', (_away, awayMs, minutes) => {
  m2Load({ on: Date.now() - awayMs - 1000 })
  m2Tick()
  if (minutes) {
    vi.advanceTimersByTime(minutes * MINUTE - 1000)
    expect(answerPad()).toBe(COVER_PAD)
    vi.advanceTimersByTime(2000)
  }
  expect(answerPad()).toBe(SESSION_POLL_PAD)
})

test('says that mail of an absence still comes, until all of it is there', () => {
  state.sessions['k'] = new Uint8Array()
  const answered = (got: number[]) => [{ k: 'k', ctrs: [3, 4], near: 2, got: new Set(got), deferred: false } as unknown as WindowPlan]
  noteWhatWaits(answered([3, 4]))
  expect(olderMailWaits()).toBe(false)
  m2Load({ on: Date.now() - 2 * HOUR })
  m2Tick()
  noteWhatWaits(answered([3, 4]))
  expect(olderMailWaits()).toBe(true)
  vi.advanceTimersByTime(HOUR)
  noteWhatWaits(answered([4, 3]))
  expect(olderMailWaits()).toBe(true)
  noteWhatWaits(answered([3]))
  expect(olderMailWaits()).toBe(false)
})
