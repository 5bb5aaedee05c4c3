import { expect, test } from 'vitest'
import { playQuick } from './play.ts'

/** A short run, so that every test run plays some. A seed that failed is added here with its mend. */
const SEEDS = Array.from({ length: 40 }, (_, i) => i + 1)

test.each(SEEDS)('quick story %i of a group ends with one chain, one roster, and everything said read once and in order', async (seed) => {
  const { faults, told } = await playQuick(seed)
  expect(faults, told.join('\n')).toEqual([])
})
