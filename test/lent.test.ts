// @module-tag long
/** No relay of one's own answers: others of the network step in, and leave again. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CALL_HERE, called } from './abroad.ts'
import { acquaint, bubble, online, PATIENCE_MS, write } from './steps.ts'
import { NAMED, openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
let anna: Person
let boris: Person

beforeAll(async () => {
  world = await openWorld({ ...NAMED, called })
  ;[anna, boris] = await Promise.all([
    world.person('anna', { size: PHONE, before: [CALL_HERE] }), world.person('boris', { before: [CALL_HERE] }),
  ])
  await acquaint(anna.page, boris.page)
})
afterAll(() => world?.end())

test('when all three fall silent others carry the texts within a minute, until one is back', { timeout: 4 * PATIENCE_MS }, async () => {
  const own = world.relays.slice(0, 3)
  await Promise.all(own.map((relay) => relay.stop()))
  const begun = Date.now()
  await write(anna.page, 'Can you hear me?')
  await Promise.all([anna, boris].map(({ page }) => online(page, '3/')))
  await bubble(boris.page, 'Can you hear me?').waitFor()
  expect(Date.now() - begun).toBeLessThan(60_000)
  await write(boris.page, 'Yes, by other ways')
  await bubble(anna.page, 'Yes, by other ways').waitFor()
  await own[0]!.restart()
  await Promise.all([anna, boris].map(({ page }) => online(page, '1/3')))
  await write(boris.page, 'Ours is back')
  await bubble(anna.page, 'Ours is back').waitFor()
})
