// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { letScreenRest, requestWakeLock } from './awake.view.ts'

afterEach(() => void vi.useRealTimers())

test('the screen stays on, but goes dark on a phone that locks with it, as soon as nobody talks any more', async () => {
  vi.useFakeTimers()
  let on = 0
  const request = async () => {
    on++
    return Object.assign(new EventTarget(), { release: async () => void on-- })
  }
  vi.stubGlobal('navigator', { wakeLock: { request } })
  await requestWakeLock()
  expect(on).toBe(1)

  let talking = false
  letScreenRest(() => !talking)
  const seen = []
  for (talking of [false, true, true, false]) {
    await vi.advanceTimersByTimeAsync(2000)
    await requestWakeLock()
    seen.push(on)
  }
  expect(seen).toEqual([0, 1, 1, 0])
})
