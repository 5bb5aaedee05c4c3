/*
 * Two people exchange messages, and midway one person's stored state is copied. After two more
 * messages the copy is put back and the page reloaded, which must produce a console warning.
 * Messages then have to arrive in both directions again, so noticing the old state is not enough.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, test } from 'vitest'
import { addressOf, write } from './steps.ts'
import { stored } from './stored.ts'
import { openWorld, type World } from './world.ts'

let world: World
beforeAll(async () => { world = await openWorld(1) })
afterAll(() => world?.end())

test('an old copy of the record, put back, is noticed, and conversations go on', async () => {
  // Questions before a first text answer themselves.
  const look = { stored: { zelna_test_dialogs: '0' } }
  const boris = await world.person('boris', look)
  const friend = await addressOf(boris.page)
  const anna = await world.person('restored', look)
  const { page } = anna
  const says = async (from: Page, to: Page, text: string) => {
    await write(from, text)
    await to.waitForFunction((words) => document.body.textContent?.includes(words), text, { timeout: 60_000 })
  }
  await addressOf(page)
  await page.goto(`${world.url}/add#${friend}`)
  await page.click('#waOk')
  await page.waitForSelector('#text', { state: 'visible' })
  await boris.page.keyboard.press('Escape')
  await says(page, boris.page, 'первое')
  await boris.page.locator('#contacts .contact').first().click()
  await says(boris.page, page, 'второе')
  // Taken after the second message, so the third and fourth are what this copy lacks when it
  // returns.
  const old = await stored(page, world.url)
  await page.goto(world.url)
  await page.locator('#contacts .contact').first().click()
  await says(page, boris.page, 'третье')
  await says(boris.page, page, 'четвёртое')

  // The wait is set up before the reload, since the warning may be printed while the page is still
  // starting.
  const noticed = page.waitForEvent('console', (message) => message.text().includes('older than this device already wrote'))
  await stored(page, world.url, old)
  await page.goto(world.url)
  await noticed
  await page.locator('#contacts .contact').first().click()
  await says(page, boris.page, 'пятое')
  await says(boris.page, page, 'шестое')
  await Promise.all([anna.close(), boris.close()])
})
