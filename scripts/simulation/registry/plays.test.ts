import { expect, test } from 'vitest'
import { playCuts, playNames, playRaces, playThieves, playWeeks } from './plays.ts'

const SEED = Number(process.env['SEED'] ?? Date.now() % 2 ** 31)

test.each([
  ['names come while one of four relays is away', () => playNames(SEED, 4, 1, 8, 12)],
  ['of two who claim a name in the same second one has it, and everybody sees the same', () => playRaces(SEED, 4, 4)],
  ['nothing that was shown is taken back when all relays lose their power', () => playCuts(SEED, 4, 3)],
  ['names outlive turns of the table, and sleep', () => playWeeks(SEED, 4, 3)],
])('%s', async (_, play) => {
  console.log(`SEED=${SEED}`)
  expect((await play()).faults).toEqual([])
}, 60_000)

test('relays that plot get no name that others want, unless most operators do, or people ask for it openly', { tags: 'long', timeout: 60_000 }, async () => {
  expect((await playThieves(SEED, 2)).faults).toEqual([])
  expect((await playThieves(SEED, 2, 4)).faults).not.toEqual([])
  expect((await playThieves(SEED, 2, 1, true)).faults).not.toEqual([])
})
