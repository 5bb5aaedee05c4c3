// @module-tag long
/** Power cuts while names are claimed: `KILLS=20 npx vitest run test/claims` plays twenty. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addressOf, PATIENCE_MS } from './steps.ts'
import { NAMED, openWorld, PHONE, type World } from './world.ts'

/**
 * The number of names is also the number of power cuts: one cut for each claim.
 */
const KILLS = Number(process.env['KILLS'] ?? 3)
let world: World
beforeAll(async () => { world = await openWorld(NAMED) })
afterAll(() => world?.end())

test('a browser that loses its power in the middle of claims leaves each name its owner’s or free', { timeout: 15 * PATIENCE_MS }, async () => {
  const hanna = await world.person('hanna', { size: PHONE })
  await addressOf(hanna.page)
  const names = Array.from({ length: KILLS }, (_, at) => `killed-${at}`)
  // Needed anew after each cut, since the reopened browser starts without this list on the screen.
  const openNames = async (): Promise<void> => {
    await hanna.page.click('#navPlus')
    await hanna.page.click('#menuNicks')
  }
  for (const name of names) {
    await openNames()
    await hanna.page.locator('#mNicks .foot .btn').click()
    await hanna.page.fill('#nickField', name)
    await hanna.page.locator('#nickReach [value=addr]').check()
    // The selector asks for an enabled button, so the click waits until the form accepts the name.
    await hanna.page.locator('#mNick .primary:enabled').click()
    // Anything up to twelve seconds, so that a cut can fall early in a claim, late in it, or after
    // it.
    await new Promise((moment) => setTimeout(moment, Math.random() * 12_000))
    await hanna.kill()
    await hanna.open()
  }
  await openNames()
  const rows = hanna.page.locator('#mNicks .group button.row')
  // Claims that were cut short may still be going on. The list is read when no row has a ring any
  // more.
  await hanna.page.locator('#mNicks .row .ring').first().waitFor({ state: 'detached', timeout: 5 * PATIENCE_MS })
  const hers = (await rows.allInnerTexts()).map((row) => row.split('\n')[0]!.slice(1))
  console.log(`of ${names.length} names ${hers.length} are hers after as many power cuts`)

  const { page } = await world.person('ivan')
  await addressOf(page)
  const card = page.locator('#mNameOpen')
  for (const name of names) {
    await page.fill('#search', `@${name}`)
    await page.click('#searchName')
    await card.locator('.foot').waitFor()
    // Ivan is offered to add somebody exactly where Hanna's list has the name. A name that is
    // taken but missing from her list fails here, and so does one that she lists and he cannot
    // find. The name stands in both pairs so that a failure tells which one it was.
    expect([name, (await card.innerText()).includes('Добавить')]).toEqual([name, hers.includes(name)])
    await card.locator('[data-close]').first().click()
  }
})
