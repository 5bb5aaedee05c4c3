import { expect, it } from 'vitest'
import { isFlick } from './flick.ts'

const fits = { scrollTop: 0, scrollHeight: 620, clientHeight: 600 }
const long = (scrollTop: number) => ({ scrollTop, scrollHeight: 1000, clientHeight: 600 })

it.each([
  ['too short', 0, 44, fits, false],
  ['just long enough', 0, 45, fits, true],
  ['up as well as down', 0, -45, fits, true],
  ['more sideways than down', 70, 60, fits, false],
  ['down in the middle of a long sheet', 0, 90, long(200), false],
  ['down near its top', 0, 90, long(23), true],
  ['up near its top', 0, -90, long(23), false],
  ['up near its end', 0, -90, long(380), true],
])('a finger that goes %s', (_case, dx, dy, sheet, away) => expect(isFlick(dx, dy, sheet)).toBe(away))
