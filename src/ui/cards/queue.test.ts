import { expect, test } from 'vitest'
import { defer, goesUp, isFling, takeDeferred } from './queue.ts'

test('of a busy absence each conversation keeps its last words, in the order they began', () => {
  for (let n = 0; n < 20; n++) defer({ kind: 'contact', id: String(n % 3), title: '', body: String(n) })
  expect(takeDeferred().map(({ id, body }) => id + body)).toEqual(['09', '110', '211'])
  expect(takeDeferred()).toEqual([])
})

test.each([
  [{ dx: 0, dy: -30 }, 300, true], [{ dx: 0, dy: -30 }, 400, false], [{ dx: 0, dy: -50 }, 5000, true], [{ dx: 0, dy: 50 }, 100, false],
])('a card moved by %o in %i ms flies away: %s', (travel, ms, flung) => expect(isFling(travel, ms)).toBe(flung))

test('a sideways move is no swipe', () => {
  expect([goesUp({ dx: 30, dy: -20 }), goesUp({ dx: 33, dy: -20 }), goesUp({ dx: 0, dy: 5 })]).toEqual([true, false, false])
})
