import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { lpArm, lpEat, lpExpire } from './gesture-click.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the click that ends a gesture is eaten once, however long the finger stayed', () => {
  lpArm()
  vi.advanceTimersByTime(5000)
  lpExpire()
  expect([lpEat(), lpEat()]).toEqual([true, false])
})

test('a gesture without a click leaves the next tap alone', () => {
  lpArm()
  lpExpire()
  vi.advanceTimersByTime(399)
  lpExpire() // Another finger leaves: the first release counts.
  vi.advanceTimersByTime(1)
  expect(lpEat()).toBe(false)
})
