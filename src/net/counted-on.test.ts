import { expect, test, vi } from 'vitest'
import { enoughOf, noteRefusing, noteTaken } from './counted-on.ts'

test('one refusal of an hour ago costs no second copy, and refusals without end hold up nothing', () => {
  vi.useFakeTimers()
  const relays = [{}, {}, {}]
  const refuse = (): void => relays.slice(1).forEach(noteRefusing)
  refuse()
  vi.advanceTimersByTime(3_600_000)
  expect(enoughOf(relays)).toBe(2)
  refuse()
  expect(enoughOf(relays)).toBe(1)
  noteTaken(relays[1]!)
  expect(enoughOf(relays)).toBe(2)
  vi.useRealTimers()
})
