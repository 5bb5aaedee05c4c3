// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest'
import { painted } from './repaint.view.ts'

afterEach(() => void vi.useRealTimers())

it('a start goes on although the page was left before its first frame', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const done = vi.fn()
  void painted().then(done)
  await vi.advanceTimersByTimeAsync(1000)
  expect(done).toHaveBeenCalled()
})
