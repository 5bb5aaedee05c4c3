/*
 * Runs short plays of the registry and expects an empty list of faults from each, except where
 * plotters are meant to win. All randomness of a play comes from one seed, so a failure can be
 * played again by setting SEED to the printed number. The last test works on a town directly: it
 * spoils one relay's store, restarts it and checks that it recovers.
 */
import { expect, test } from 'vitest'
import { recordKey } from '../../../relay/store.ts'
import { playCuts, playNames, playRaces, playThieves, playWeeks } from './plays.ts'
import { playStorm } from './storms.ts'
import { Town, type House } from './town.ts'

/**
 * Without SEED in the environment the time gives one, kept below 2 ** 31.
 */
const SEED = Number(process.env['SEED'] ?? Date.now() % 2 ** 31)

test.each([
  ['names come while one of four relays is away', () => playNames(SEED, 4, 1, 8, 12)],
  ['of two who claim a name in the same second one has it, and everybody sees the same', () => playRaces(SEED, 4, 4)],
  ['nothing that was shown is taken back when all relays lose their power', () => playCuts(SEED, 4, 3)],
  ['names outlive turns of the table, and sleep', () => playWeeks(SEED, 4, 3)],
])('%s', async (_, play) => {
  console.log(`SEED=${SEED}`)
  expect((await play()).faults).toEqual([])
})

test('relays that plot get no name that others want, unless most operators do, or people ask for it openly', { tags: 'long' }, async () => {
  expect((await playThieves(SEED, 2)).faults).toEqual([])
  // Four of the seven operators plot here, and names have to be lost; below, a single one is
  // enough because people ask openly.
  expect((await playThieves(SEED, 2, 4)).faults).not.toEqual([])
  expect((await playThieves(SEED, 2, 1, true)).faults).not.toEqual([])
})

test('whole relays live through storms in which some of them lie', { tags: 'long', timeout: 300_000 }, async () => {
  for (let i = 0; i < 5; i++) expect((await playStorm(SEED + i)).faults, `npm run simulate 1 s${SEED + i}`).toEqual([])
})

test.each([['in the middle of a week', false], ['at a turn', true]])('a relay whose state went wrong %s takes that of the others', async (_, isTurn) => {
  const town = await Town.found(SEED, 4)
  const week = 604_800_000
  // The 100 s that follow leave about 17 s to the turn when the store is spoiled.
  if (isTurn) await town.sleep((Math.floor(town.clock.now / week) + 1) * week - 117_000)
  await town.pass(100)
  const [house] = town.houses as [House]
  const { store } = house.registry!
  // Of what relays earned, one bit.
  const value = store.get(recordKey('r'))!.slice()
  // The value was copied by slice, so the change reaches the store only through the commit.
  value[value.length - 1]! ^= 1
  await town.answered(store.commit([{ key: recordKey('r'), value }]))
  town.kill(house)
  await town.open(house)
  await town.pass(240)
  const eyes = await town.newEyes()
  await town.answered(eyes.catchUp(house.registry!))
  expect(town.clock.now / 1000 - eyes.pin.time).toBeLessThan(90)
  expect(town.told.filter((line) => line.includes('takes theirs'))).toHaveLength(1)
})
