import { expect, test } from 'vitest'
import { isSideways, offsetOf, restOf, sideAfter, type Side } from './row-swipe.ts'

const drag = (from: Side, dx: number, cancelled = false): Side => sideAfter(restOf(from), offsetOf(restOf(from), dx), cancelled)

test.each([
  ['a little to the left', '', -67, false, ''],
  ['far enough to the left', '', -68, false, 'swiped'],
  ['less far, taken away by the system', '', -43, true, 'swiped'],
  ['too little for that, too', '', -42, true, ''],
  ['to the right', '', 23, false, 'swipedR'],
  ['an open row far to the right', 'swiped', 300, false, ''],
  ['an open row a little back', 'swiped', 90, false, 'swiped'],
  ['a row open at its beginning, far to the left', 'swipedR', -300, false, ''],
] as const)('a row dragged %s', (_case, from, dx, cancelled, side) => expect(drag(from, dx, cancelled)).toBe(side))

test('a row stretches beyond its buttons, and leaves scrolling to the list', () => {
  expect([offsetOf(0, -168), offsetOf(0, -268), offsetOf(0, 156)].map(Math.round)).toEqual([-168, -213, 101])
  expect([isSideways(2, 2), isSideways(3, 0), isSideways(5, 5)]).toEqual([undefined, true, false])
})
