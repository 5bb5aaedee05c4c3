/** What the running client answers to whoever looks inside. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { wired } from './steps.ts'
import { openWorld, type World } from './world.ts'

let world: World
beforeAll(async () => {
  world = await openWorld()
})
afterAll(() => world.end())

/** A browser that does not say that a program drives it. */
const ORDINARY = ['--disable-blink-features=AutomationControlled']

test('shows the object to whoever drives the browser, or has switched the diagnosis on, and to nobody else', async () => {
  const driven = await world.person('driven')
  const other = await world.person('other', { flags: ORDINARY })
  const looking = await world.person('looking', { flags: ORDINARY, stored: { zelna_debug: '1' } })
  const there = async ({ page }: typeof driven) => {
    await wired(page)
    return page.evaluate(() => 'zelnaDebug' in globalThis)
  }
  expect([await there(driven), await there(other), await there(looking)]).toEqual([true, false, true])
})
