import { expect, test, vi } from 'vitest'

test('the last ten minutes are kept, and what is not known is no zero', async () => {
  vi.useFakeTimers()
  vi.resetModules()
  const { _memRing, watchMemory } = await import('./footprint.ts')
  watchMemory()
  vi.advanceTimersByTime(11 * 60_000)
  expect([_memRing.length, _memRing[0]![0], _memRing[0]!.slice(1, 3)]).toEqual([60, 70, [-1, -1]])
  vi.useRealTimers()
})
