import { expect, test, vi } from 'vitest'
import { playGroup } from './group-play.ts'

vi.setConfig({ testTimeout: 300_000 })

/** 6000001 goes red where a founder signs as soon as an old member has shown the group to their old copy. */
test.each([1, 2, 3, 4, 5, 6, 7, 6000001, 6000002])('story %i of a group ends with one chain, one roster, and everything said read once and in order', async (seed) => {
  const { faults, told } = await playGroup(seed)
  expect(faults, told.join('\n')).toEqual([])
})
