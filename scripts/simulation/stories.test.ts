import { expect, test, vi } from 'vitest'
import { playGroup } from './group-play.ts'
import { play } from './play.ts'

// On a busy machine a story takes its time.
vi.setConfig({ testTimeout: 300_000 })

/** A short run, so that every test run plays some. A seed that failed is added here with its mend. */
const SEEDS = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 855, 60180, 201028, 501795, 508452, 2383, 2913, 5001506]

test.each(SEEDS)('story %i ends with every text shown once and in order, or marked as failed', async (seed) => {
  const { faults, told } = await play(seed)
  expect(faults, told.join('\n')).toEqual([])
})

test.each([19, 64, 74, 1250, 2198, 777476, 777478, 777665, 6000001])('story %i of a group ends with one chain, one roster, and everything said read once and in order', async (seed) => {
  const { faults, told } = await playGroup(seed)
  expect(faults, told.join('\n')).toEqual([])
})
