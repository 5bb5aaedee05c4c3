import { expect, test, vi } from 'vitest'
import { play } from './play.ts'

// On a busy machine a story takes its time.
vi.setConfig({ testTimeout: 300_000 })

/** A short run, so that every test run plays some. A seed that failed is added here with its mend. */
const SEEDS = Array.from({ length: 18 }, (_, i) => i + 1)

test.each(SEEDS)('story %i ends with every text shown once and in order, or marked as failed', async (seed) => {
  const { faults, told } = await play(seed)
  expect(faults, told.join('\n')).toEqual([])
})
