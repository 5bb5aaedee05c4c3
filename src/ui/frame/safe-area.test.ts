import { expect, test } from 'vitest'
import { reservedStrips } from './safe-area.ts'

test.each([
  ['the status bar', 59, 'top'],
  ['the status bar, nearly', 50, 'top'],
  ['both bars', 93, 'top bottom'],
  ['the home indicator', 34, 'bottom'],
  ['nothing worth a strip', 5, ''],
  ['a toolbar that is neither', 75, ''],
  ['more than either', 104, ''],
])('a view that is short of the screen by %s', (_what, missing, strips) => {
  const { top, bottom } = reservedStrips(900, 900 - missing, { top: 59, bottom: 34 })
  expect([top && 'top', bottom && 'bottom'].filter(Boolean).join(' ')).toBe(strips)
})
