// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { lendShellLog } from './shell-log.view.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('ten seconds on the mark open the log of the shell and press nothing; a finger that moves or leaves does not', () => {
  vi.useFakeTimers()
  const openDebug = vi.fn()
  const pressed = vi.fn()
  vi.stubGlobal('zelnaYgg', { openDebug })
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  document.body.innerHTML = '<button id="brandBtn"></button>'
  const mark = document.querySelector('button')!
  mark.addEventListener('click', pressed)
  lendShellLog()
  const point = (type: string, clientX = 0) => mark.dispatchEvent(new PointerEvent(type, { clientX }))
  const hold = (ms: number, trembles = 0): number[] => {
    point('pointerdown')
    point('pointermove', trembles)
    vi.advanceTimersByTime(ms)
    point('pointerup')
    mark.click()
    return [openDebug.mock.calls.length, pressed.mock.calls.length]
  }
  expect([hold(9900), hold(10_000, 30), hold(10_000, 20), hold(100)]).toEqual([[0, 1], [0, 2], [1, 2], [1, 3]])
})
