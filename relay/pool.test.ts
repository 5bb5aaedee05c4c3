/*
 * Checks that merged, replaced and without keep used ids out of a pool, mostly across a round trip
 * through its stored bytes.
 */
import { expect, test } from 'vitest'
import { merged, NO_POOL, readPool, replaced, without, writePool } from './pool.ts'

const key = (id: number) => ({ id, key: new Uint8Array(32).fill(id % 251) })

test('a key that was handed out never returns, though only so many are remembered one by one', () => {
  let pool = NO_POOL
  for (let id = 1; id <= 1500; id++) {
    pool = without({ ...pool, keys: merged(pool, [key(id)]) }, id)
    pool = readPool(writePool(pool))
  }
  // Ids 477 to 1500 are still listed and usedBelow is 477, so 1 and 400 fall to the bound, 1499
  // and 1500 to the list.
  expect(pool.used.length).toBe(1024)
  expect(merged(pool, [1, 400, 1499, 1500, 1501].map(key)).map(({ id }) => id)).toEqual([1501])
})

test.each([
  ['in the middle', [2, 5, 6], [1, 2, 3, 4, 5, 6, 7], [2, 5, 6, 7]],
  ['far below', [5000, 5001], [1, 400, 4999, 5000, 5001, 5002], [5000, 5001, 5002]],
  ['in a gap without end', [1, 2 ** 32 - 1], [1, 2, 2 ** 32 - 1], [2 ** 32 - 1]],
  ['nowhere, by an empty pool', [], [4, 5], [4, 5]],
])('what its owner left out %s stays out, whatever old publication comes again', (_where, own, old, left) => {
  // Own ids 2, 5, 6 give used 3, 4 and usedBelow 2. In the endless gap the walk down stops after
  // 1024 ids, so even the owner's id 1 falls below the bound.
  const pool = readPool(writePool(replaced({ ...NO_POOL, keys: [1, 2, 3].map(key) }, own.map(key))))
  expect(merged(pool, old.map(key)).map(({ id }) => id)).toEqual(left)
})

test('a replacement brings nothing back that was handed out', () => {
  // Id 8 is published again but not open, so it is marked used anew; usedBelow becomes 7, which
  // also bars 6.
  const pool = replaced(without({ ...NO_POOL, keys: [7, 8, 9].map(key) }, 8), [7, 8, 9, 10].map(key))
  expect(pool.keys.map(({ id }) => id)).toEqual([7, 9, 10])
  expect(merged(pool, [key(8), key(6)]).map(({ id }) => id)).toEqual([7, 9, 10])
})
