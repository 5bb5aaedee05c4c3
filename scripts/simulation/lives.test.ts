import { expect, test, vi } from 'vitest'
import { playLives } from './lives.ts'

vi.setConfig({ testTimeout: 900_000 })

/** They go red where a relay without room stops a file, or a full disk costs posts. */
test.each([26, 67])('lives %i end with everything where people said it', { tags: 'long' }, async (seed) => {
  const { faults, told } = await playLives(seed)
  expect(faults, told.join('\n')).toEqual([])
})
