/*
 * Runs a network of relays, moves its clock on by weeks, and checks that knownNames still brings
 * back a checkpoint that leads from the genesis to the present week.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Trust, weekOf } from '../src/registry/index.ts'
import { startNetwork, type Network } from '../relay/names/network.fixture.ts'
import { knownNames } from './checkpoint.ts'

const WEEK_S = 604_800
let network: Network
beforeAll(async () => {
  network = await startNetwork(4, 4)
})
afterAll(() => network.stop())

test('a build brings along who signs now, and fails where nobody can say it of an older registry', async () => {
  const lines = network.relays.map(({ line }) => line)
  // No patience, so a failed round throws at once where the registry is no longer young, and the
  // poll below does the waiting.
  const known = () => knownNames(network.genesis, lines, network.now, 0)
  const begun = weekOf(network.now())
  for (const weeks of [1, 4]) {
    network.leap(weeks * WEEK_S)
    const week = weekOf(network.now())
    await expect.poll(async () => {
      const { checkpoint } = await known().catch(() => ({ checkpoint: undefined }))
      // A fresh Trust each time, so the checkpoint alone has to carry it to this week. A failed
      // call or a refused checkpoint gives no week, and the poll asks again.
      const trust = Trust.genesis(network.genesis)
      return checkpoint && trust.take(checkpoint) && trust.week
    }, { timeout: 100_000 }).toBe(week)
  }
  expect(weekOf(network.now())).toBe(begun + 5)
  // This has to follow the leaps: under 28 days of age, knownNames would settle for the bare
  // genesis instead of throwing.
  await expect(knownNames(network.genesis, ['ws://127.0.0.1:1?key=' + 'ab'.repeat(32)], network.now, 0)).rejects.toThrow('None of these relays')
})
