// @module-tag long
/** Money for names, as people meet it: vouchers become a balance, somebody is paid by digits that both compare, and a short name has its price. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { barriersOf, overflowOf } from './barriers.ts'
import { addressOf, glimpse, takeName, twice } from './steps.ts'
import { NAMED, openWorld, PHONE, type Person, type World } from './world.ts'

const SHEET = '#mWallet2'
/** Relays rest before they pass a payment on; then come its block, the next point for wallets, and a look at it. */
const NETWORK_MS = 600_000

let world: World
let away: Person
let anna: Page
let boris: Page
let clara: Page
let dora: Page
beforeAll(async () => {
  world = await openWorld(NAMED)
  ;[anna, boris, clara, dora] = await Promise.all(['anna', 'boris', 'clara', 'dora'].map(async (name) => {
    const person = await world.person(name, { size: PHONE })
    if (name === 'anna') away = person
    await addressOf(person.page)
    return person.page
  })) as [Page, Page, Page, Page]
})
afterAll(() => world?.end())

async function openWallet(page: Page): Promise<void> {
  if (await page.locator(`${SHEET}.show`).isVisible()) return
  await page.click('#navPlus')
  await page.click('#menuWallet', { timeout: NETWORK_MS })
  await page.locator(`${SHEET}.show`).waitFor()
}
const deed = (page: Page, text: string) => page.locator(`${SHEET} .deeds button`, { hasText: text })
const next = (page: Page) => page.locator(`${SHEET} .foot .primary`)
async function has(page: Page, sum: string): Promise<void> {
  await openWallet(page)
  await page.locator(`${SHEET} .purse .sum`, { hasText: sum }).waitFor({ timeout: NETWORK_MS })
}
async function enter(page: Page, code: string): Promise<void> {
  await openWallet(page)
  await deed(page, 'Активировать ваучер').click()
  await page.fill('#w2-code', code)
  await twice(page, next(page))
  await page.locator(`${SHEET}.show`).waitFor({ state: 'hidden' })
}

test('vouchers become money though their person left, and of two with one code only one has it', { timeout: 3 * NETWORK_MS }, async () => {
  const [first, second, third] = world.vouchers as [string, string, string]
  const ends = Promise.race([clara, dora].map((page) => glimpse(page, '.toast', 'Этот ваучер уже использован.', async () => {}).then(() => page)))
  await Promise.all([enter(anna, first), enter(boris, second), enter(clara, third), enter(dora, third)])
  await away.close()
  anna = await away.open()
  await Promise.all([has(anna, '99,99'), has(boris, '99,99')])
  expect([await barriersOf(anna), await overflowOf(anna)]).toEqual([[], []])
  if ((await ends) === clara) [clara, dora] = [dora, clara]
  await Promise.all([has(clara, '99,99'), has(dora, '0,00')])
})

test('somebody is paid by digits that both compare, and of two who pay for a name one has it, the other most of the price', { timeout: 3 * NETWORK_MS }, async () => {
  await deed(dora, 'Получить').click()
  const code = await dora.locator(`${SHEET} .addrbox .mono`).innerText()
  const digits = await dora.locator(`${SHEET} .digits`).innerText()
  await next(dora).click()
  await deed(clara, 'Отправить').click()
  await clara.fill('#w2-code', code)
  await clara.fill('#w2-amount', '25')
  await twice(clara, next(clara))
  expect(await clara.locator(`${SHEET} .digits`).innerText()).toBe(digits)
  // Nobody agrees to what they can't have read.
  await clara.waitForTimeout(500)
  await twice(clara, next(clara))

  const ends = await Promise.all([anna, boris].map(async (page) => {
    await page.locator(`${SHEET} [data-close]`).first().click()
    await page.click('#menuProfile')
    await takeName(page, 'anna', (button) => twice(page, button))
    await page.locator('#mNick .claimed', { hasText: '50,00 PV' }).waitFor()
    await twice(page, page.locator('#mNick .foot .primary'))
    const won = page.locator('#mNick .seal')
    const lost = page.locator('#nickSaid .warn')
    await won.or(lost).first().waitFor({ timeout: NETWORK_MS })
    const hasIt = await won.isVisible()
    await page.locator('#mNick [data-close]').first().click()
    await page.locator('#mProfile [data-close]').first().click()
    await has(page, hasIt ? '49,99' : '97,49')
    return hasIt
  }))
  expect(ends.filter((hasIt) => hasIt).length).toBe(1)
  await Promise.all([has(clara, '74,98'), has(dora, '25,00')])

  await deed(clara, 'Создать ваучер').click()
  await clara.fill('#w2-amount', '10')
  await twice(clara, next(clara))
  await clara.locator(`${SHEET} .addrbox .mono`).waitFor({ timeout: NETWORK_MS })
  await next(clara).click()
  await has(clara, '64,97')
})
