import { afterAll, beforeAll, expect, test } from 'vitest'
import { addressOf, online } from './steps.ts'
import { openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
let anna: Person

beforeAll(async () => {
  world = await openWorld()
  anna = await world.person('anna', { language: 'en', size: PHONE })
  await addressOf(anna.page)
  await online(anna.page, '3/3')
  await anna.page.click('[data-nav=more]')
})
afterAll(() => world.end())

test('the network monitor shows that a relay is gone, and rests once it is switched off', async () => {
  const { page } = anna
  await page.locator('[data-act=set]').filter({ visible: true }).click()
  await page.click('[data-tab=net]')
  await page.locator('#netDebugToggle').check()
  const links = page.locator('#netMonBox .link')
  await links.nth(2).getByText('average').waitFor()
  await world.relays[1]!.stop()
  await links.filter({ hasNot: page.locator('.state.on') }).waitFor()
  expect(await links.count()).toBe(3)
  // Whoever turns or widens the window finds it where that layout has it.
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.locator('#relaysBlock + #netMonWrap').waitFor()
  await page.setViewportSize(PHONE)
  await page.locator('#netDebugRow + #netMonWrap').waitFor()
  await page.click('#nmHide')
  await page.locator('#netMonWrap').waitFor({ state: 'hidden' })
  expect(await page.locator('#netDebugToggle').isChecked()).toBe(false)
  expect(await page.evaluate('__zelnaNetDebug()')).toEqual({ on: false, relays: 0, monitorTimer: false })
  await world.relays[1]!.restart()
  await page.click('#setBack')
  await page.click('#setBack')
  // A wide window has no list of this kind to come back to.
  await page.click('[data-nav=more]')
})

test('ten quick presses on the sign open the diagnosis, whose figures are alive', async () => {
  const { page } = anna
  await page.locator('[data-act=about]').filter({ visible: true }).click()
  await page.locator('#mAbout .mark').evaluate((sign) => {
    for (let i = 0; i < 10; i++) sign.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  })
  const panel = page.locator('#dbgPanel')
  await panel.getByRole('heading', { name: 'CONNECTION' }).waitFor()
  const figure = (name: string) => panel.locator('dt', { hasText: name }).locator('+ dd')
  await expect.poll(() => figure('Round trip').allTextContents()).toEqual(Array(3).fill(expect.stringMatching(/^\d+ ms · \d+ s$/)))
  expect(await figure('nav / --sab').textContent()).toMatch(/edge -?\d+px/)
  expect(await panel.getByText('undefined').count()).toBe(0)
  expect(await panel.getByText('NaN').count()).toBe(0)
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'hidden' })
})
