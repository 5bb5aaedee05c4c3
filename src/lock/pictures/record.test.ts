import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { emojiNoteFail, emojiWait } from './record.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 1_800_000_000_000 })
  device.plug(memoryStore())
})
afterEach(() => void vi.useRealTimers())

test('misses cost a wait that grows, and the pictures come back after it, also when the clock was set back meanwhile', () => {
  const waits = Array.from({ length: 5 }, () => {
    emojiNoteFail()
    return emojiWait()
  })
  expect(waits).toEqual([0, 0, 10_000, 10_000, 60_000])
  vi.advanceTimersByTime(59_000)
  expect(emojiWait()).toBe(1000)
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(emojiWait()).toBe(0)
})
