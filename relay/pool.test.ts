import { expect, test } from 'vitest'
import { merged, NO_POOL, readPool, without, writePool } from './pool.ts'

const key = (id: number) => ({ id, key: new Uint8Array(32).fill(id % 251) })

test('a key that was handed out never returns, though only so many are remembered one by one', () => {
  let pool = NO_POOL
  for (let id = 1; id <= 1500; id++) {
    pool = without({ ...pool, keys: merged(pool, [key(id)]) }, id)
    pool = readPool(writePool(pool))
  }
  expect(pool.used.length).toBe(1024)
  expect(merged(pool, [1, 400, 1499, 1500, 1501].map(key)).map(({ id }) => id)).toEqual([1501])
})
