// @module-tag long
/** Somebody asks by a name whose owner is away for weeks; then the account moves to another browser, with its names. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, test } from 'vitest'
import { exportAccount, importAccount } from './account-file.ts'
import { addressOf, bubble, PATIENCE_MS, unlock, write } from './steps.ts'
import { NAMED, openWorld, PHONE, type Person, type World } from './world.ts'

const DAY_MS = 86_400_000
const PASSWORD = 'Carried-Over1'
let aheadMs = 0
let world: World
let anna: Person
let boris: Person
/** Pages and relays go by one clock. */
const LATER = `Object.assign(globalThis, { __skew: Number(globalThis.name?.split('later:')[1] ?? 0) })`
const clock = () => Date.now() + aheadMs
async function openNames(page: Page): Promise<void> {
  await page.click('#navPlus')
  await page.click('#menuNicks')
}
/** The window's name outlives a reload. */
const keepTime = (page: Page) => page.evaluate((ms) => Object.assign(globalThis, { __skew: ms, name: `later:${ms}` }), aheadMs)

beforeAll(async () => {
  world = await openWorld({ ...NAMED, clock })
  ;[anna, boris] = await Promise.all([
    world.person('anna', { size: PHONE, before: [LATER] }), world.person('boris', { before: [LATER] }),
  ])
  await Promise.all([anna, boris].map(({ page }) => addressOf(page)))
})
afterAll(() => world?.end())

test('a stranger asks by a name, and its owner finds the request after three weeks away, and answers', { timeout: 8 * PATIENCE_MS }, async () => {
  const { page } = anna
  await page.click('#brandBtn')
  await page.click('#pfNick button')
  await page.fill('#nickField', 'annabel')
  await page.locator('#mNick .primary:enabled').click()
  await page.locator('#mNick .seal').waitFor({ timeout: 240_000 })
  await anna.close()

  const { page: his } = boris
  await his.fill('#search', '@annabel')
  await his.click('#searchName')
  const card = his.locator('#mNameOpen')
  await card.locator('.btn.primary', { hasText: 'запрос' }).click()
  await card.locator('.good', { hasText: 'Запрос отправлен' }).waitFor()
  await card.locator('.foot [data-close]').click()

  aheadMs += 21 * DAY_MS
  await keepTime(his)
  await anna.open()
  await keepTime(anna.page)
  await anna.page.reload()
  await anna.page.locator('#contacts .contact', { hasText: '@annabel' }).click({ timeout: 4 * PATIENCE_MS })
  await write(anna.page, 'Who is it?')
  await his.fill('#search', '')
  await his.locator('#contacts .contact', { hasText: 'Who is it?' }).click({ timeout: 4 * PATIENCE_MS })
  await bubble(his, 'Who is it?').waitFor()
})

test('an account that came by a file finds its names again, and can take another', { timeout: 12 * PATIENCE_MS }, async () => {
  await anna.page.click('#chBack')
  const file = await exportAccount(anna.page, PASSWORD)
  const { page } = await world.person('anna-again', { size: PHONE, before: [LATER] })
  await keepTime(page)
  await page.reload()
  await page.waitForSelector('#mProfile.show')
  await importAccount(page, file, PASSWORD)
  await page.waitForSelector('#mUnlock.show')
  await unlock(page, PASSWORD)
  await openNames(page)
  await page.locator('#mNicks .row', { hasText: '@annabel' }).waitFor({ timeout: 3 * PATIENCE_MS })
  await page.locator('#mNicks .foot .btn').click()
  await page.fill('#nickField', 'annabel-two')
  await page.locator('#mNick .primary:enabled').click({ timeout: 3 * PATIENCE_MS })
  await page.locator('#mNick .seal').waitFor({ timeout: 240_000 })
})
