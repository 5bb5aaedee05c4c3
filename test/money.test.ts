/** Money for names, as people meet it: a voucher becomes a balance, and somebody is paid by digits that both compare. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { barriersOf, overflowOf } from './barriers.ts'
import { addressOf } from './steps.ts'
import { NAMED, openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
let anna: Person
let boris: Person
beforeAll(async () => {
  world = await openWorld(NAMED)
  ;[anna, boris] = await Promise.all([world.person('anna', { size: PHONE }), world.person('boris')])
  await Promise.all([anna, boris].map(({ page }) => addressOf(page)))
})
afterAll(() => world?.end())

const SHEET = '#mWallet2'
/** A look takes as long as the network does: a block each half a minute, a point for wallets each minute. */
const NETWORK_MS = 400_000

async function openWallet(page: Page): Promise<void> {
  const sheet = page.locator(`${SHEET}.show`)
  if (await sheet.isVisible()) return
  if (page.viewportSize()!.width === PHONE.width) {
    await page.click('#navPlus')
    await page.click('#menuWallet')
  } else {
    await page.click('#railMoreBtn')
    await page.getByRole('menuitem', { name: 'Кошелёк' }).click()
  }
  await sheet.waitFor()
}
const deed = (page: Page, text: string) => page.locator(`${SHEET} button`, { hasText: text }).first()
const balance = (page: Page) => page.locator(`${SHEET} .purse .sum`)

async function enter(page: Page, code: string): Promise<void> {
  await openWallet(page)
  await deed(page, 'Активировать ваучер').click()
  await page.fill('#w2-code', code)
  await page.locator(`${SHEET} .primary`).click()
  await page.locator(`${SHEET}.show`).waitFor({ state: 'hidden' })
}

test('a voucher becomes money though its person left, and money reaches somebody else', { tags: ['long'], timeout: 1_500_000 }, async () => {
  const { page } = anna
  await openWallet(page)
  expect([await barriersOf(page), await overflowOf(page)]).toEqual([[], []])
  await enter(page, world.vouchers[0]!)
  await anna.close()
  await anna.open()
  await openWallet(anna.page)
  await balance(anna.page).filter({ hasText: '99,99' }).waitFor({ timeout: NETWORK_MS })

  await openWallet(boris.page)
  await deed(boris.page, 'Получить').click()
  const code = (await boris.page.locator(`${SHEET} .addrbox .mono`).innerText({ timeout: NETWORK_MS })).replace(/\s/g, '')
  const digits = await boris.page.locator(`${SHEET} .digits`).innerText()
  await deed(anna.page, 'Отправить').click()
  await anna.page.fill('#w2-code', code)
  await anna.page.fill('#w2-amount', '25')
  await anna.page.fill('#w2-memo', 'За лодку')
  await anna.page.locator(`${SHEET} .primary`).click()
  expect(await anna.page.locator(`${SHEET} .digits`).innerText()).toBe(digits)
  await anna.page.waitForTimeout(500)
  await anna.page.locator(`${SHEET} .primary`).click()
  await boris.page.locator(`${SHEET} .primary`).click()
  await Promise.all([
    balance(anna.page).filter({ hasText: '74,98' }).waitFor({ timeout: NETWORK_MS }), balance(boris.page).filter({ hasText: '25,00' }).waitFor({ timeout: NETWORK_MS }),
  ])
})
