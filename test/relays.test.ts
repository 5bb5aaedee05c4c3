/** People need not know the same relays: these pass on what is laid at them. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { add, addressOf, bubble, openFirstChat, talk, write } from './steps.ts'
import { openWorld, type World } from './world.ts'

let network: World
let near: World
let far: World
beforeAll(async () => {
  network = await openWorld()
  near = await openWorld([network.relays[0]!])
  far = await openWorld([network.relays[2]!])
})
afterAll(async () => {
  for (const world of [near, far, network]) await world?.end()
})

test('two people who have no relay in common write to each other, the first text within a minute, with the relay between them dead', async () => {
  await network.relays[1]!.stop()
  const [anna, boris] = await Promise.all([near.person('anna'), far.person('boris')])
  const [, address] = await Promise.all([addressOf(anna.page), addressOf(boris.page)])
  await add(anna.page, address)
  await write(anna.page, 'Hello')
  await boris.page.locator('#contacts .contact').first().waitFor({ timeout: 60_000 })
  await openFirstChat(boris.page)
  await write(boris.page, 'Hi')
  await bubble(anna.page, 'Hi').waitFor()
  for (const text of ['One', 'Two', 'Three']) await write(anna.page, text)
  await bubble(boris.page, 'Three').waitFor()
  expect(await talk(boris.page)).toEqual(['Hello', '- Hi', 'One', 'Two', 'Three'])
})
