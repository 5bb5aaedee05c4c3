import { expect, test, vi } from 'vitest'
import { paced } from './relays.ts'

test('a file goes on at its pace though the clock is set back an hour meanwhile', async () => {
  vi.useFakeTimers()
  await paced()
  vi.setSystemTime(Date.now() - 3_600_000)
  const gone = vi.fn()
  void paced().then(gone)
  await vi.advanceTimersByTimeAsync(1000)
  expect(gone).toHaveBeenCalled()
  vi.useRealTimers()
})
