/*
 * Feeds round trips to nupOnChunk on a fake clock and checks how line.win and job.fly grow and
 * shrink together. The last test fills line.sent by hand and asks nupSendAt alone. The job lives
 * in the shared nup, so it is set up before a test and dropped after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nup } from '../state.ts'
import { lineOf, nupSetupJob, type Job, type Line } from './job.ts'
import { nupOnChunk, nupSendAt } from './window.ts'

vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), keys: {} }))

let job: Job
let line: Line
const heard = (ms: number, rtt: number): void => {
  vi.advanceTimersByTime(ms)
  nupOnChunk(job, 'r', rtt, 8)
}
beforeEach(() => {
  vi.useFakeTimers()
  nupSetupJob({ file: 'a'.repeat(64), table: 'b'.repeat(64), total: 20 })
  job = nup.job!
  line = lineOf(job, 'r')
})
afterEach(() => {
  nup.job = null
  vi.useRealTimers()
})

test('it opens quickly on a free line, and one queue halves it once', () => {
  expect([job.have.length, job.got]).toEqual([3, 0])
  for (let at = 0; at < 10; at++) heard(100, 300)
  expect([line.win, job.fly]).toEqual([8, 12])
  heard(100, 900)
  // Only 100 ms after the cut, within the 500 ms that mayCut waits, so 8 and 12 are halved once.
  heard(100, 900)
  expect([line.win, job.fly]).toEqual([4, 6])
  // A minute later the same wait is how the line is; until then it goes on shrinking.
  heard(500, 900)
  expect([line.win, job.fly]).toEqual([2, 3])
  // By now the base of 300 ms has expired and 900 ms is the base itself, so both grow again, by
  // 1/2 and 1/3.
  heard(130_000, 900)
  expect([line.win, job.fly]).toEqual([2.5, 3 + 1 / 3])
})

test('on a line that stands still there is one chunk in two round trips, and chats have the rest', () => {
  heard(0, 200)
  for (let at = 0; at < 9; at++) heard(1000, 2000)
  // fly falls from 3 to 1.5 and 0.75, then stops at its floor of 0.5; flyAt lies 2000 * (1 / 0.5 -
  // 1) ms ahead.
  expect([line.win, job.fly]).toEqual([1, 0.5])
  expect(job.flyAt).toBe(Date.now() + 2000)
})

test('no relay is asked more than it allows, and behind another window hardly at all', () => {
  const at = Date.now()
  line.sent = Array.from({ length: 50 }, (_, i) => at - 900 + i)
  // The oldest of the 50 went out at `at - 900` and stops counting a second after that.
  expect(nupSendAt(line, at, false)).toBe(at + 100)
  line.sent = [at - 30]
  expect([nupSendAt(line, at, false), nupSendAt(line, at, true)]).toEqual([at, at + 50])
})
