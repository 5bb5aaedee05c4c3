/*
 * Checks the arithmetic behind the glass without a page: sizes go in, and rims, keys, map bytes
 * and slot decisions come out. Many expected numbers rest on the defaults in config, so a change
 * there can break them.
 */
import { expect, test } from 'vitest'
import { config } from './config.ts'
import { drawMap } from './map.ts'
import { bucketOf, keyOf, radiusOf, rimOf } from './shape.ts'
import { claimSlot } from './slots.ts'

// The depth is a share of the shorter side within limits: 0.28 * 44 = 12.32 gives 12, 0.28 * 30 =
// 8.4 is lifted to 10, and 10 by 10 px stops at half its side, 5.
test.each([
  [120, 44, config, 12, 12],
  [44, 44, { ...config, hk: 0.3 }, 13, 13],
  [300, 48, { ...config, hmax: 16, ak: 0.9 }, 13, 12],
  [30, 30, config, 10, 10],
  [10, 10, config, 5, 5],
])('a control of %i by %i px has a rim of its measure', (w, h, tokens, H, A) => {
  expect(rimOf(w, h, 0, tokens)).toMatchObject({ H, A })
})

test('a capsule is round to the middle, and neighbours in size share one map', () => {
  expect([radiusOf('999px', 120, 44), radiusOf('50%', 120, 44), radiusOf('8px 4px', 120, 44), radiusOf('', 9, 9)]).toEqual([22, 22, 8, 0])
  const [one, other] = [rimOf(118, 43, 20, config), rimOf(120, 44, 20, config)]
  expect(keyOf(one)).not.toBe(keyOf(other))
  expect(keyOf(bucketOf(one))).toBe(keyOf(bucketOf(other)))
})

test('the map bends the light inwards along the whole rim, and nowhere else', () => {
  // At (60, 0) the depth is half a px, where the bend is 0.714 of its full 127.5 steps: green
  // becomes 127.5 + 91.1, rounded to 219.
  const map = drawMap({ w: 120, h: 44, r: 22, H: 12, A: 12 })
  const at = (x: number, y: number): number[] => [...map.slice((y * 120 + x) * 4, (y * 120 + x) * 4 + 4)]
  const points: [number, number, number, number][] = [
    [60, 0, 128, 219], [60, 5, 128, 148], [60, 11, 128, 128], [60, 22, 128, 128], [0, 22, 219, 125], [119, 22, 36, 125], [10, 10, 141, 141],
    // Outside the round corner.
    [3, 3, 128, 128],
  ]
  for (const [x, y, red, green] of points) expect(at(x, y), `${x}, ${y}`).toEqual([red, green, 128, 255])
})

test('six controls bend the light at once: a menu takes the place of the least, a notice waits', () => {
  // With five holders there is room even for 10. With six, 90 stays below preemptMin, 100 gets the
  // first of the two 60s, and an equal rank displaces nobody.
  const holders = [70, 60, 80, 60, 95, 95].map((prio) => ({ prio }))
  expect(claimSlot(holders.slice(1), 10)).toBe(true)
  expect(claimSlot(holders, 90)).toBe(false)
  expect(claimSlot(holders, 100)).toBe(holders[1])
  expect(claimSlot(holders.map(() => ({ prio: 100 })), 100)).toBe(false)
})
