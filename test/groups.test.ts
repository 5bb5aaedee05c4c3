/** Several people in one conversation: founded by the plus, joined by consent, left by the hand of its creator. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, add, addressOf, bubble, foundGroup, joinGroup, openFirstChat, PATIENCE_MS, photo, talk, write } from './steps.ts'
import { openWorld, type World } from './world.ts'

let world: World
let anna: Page
let clara: Page
beforeAll(async () => void (world = await openWorld()))
afterAll(() => world?.end())

const row = (page: Page, name: string) => page.locator('#contacts .contact', { hasText: name })
const accept = async (page: Page): Promise<void> => {
  await joinGroup(page)
  await page.locator('#chName', { hasText: 'Chess' }).waitFor()
}

/** Makes a part of one of the chosen photos unreadable. */
async function coverPhoto(page: Page, place: number): Promise<void> {
  const tile = page.locator('#peStrip .face').nth(place)
  await tile.click()
  await page.locator('#pePh .spinner').waitFor({ state: 'detached' })
  await page.click('[data-tool=mask]')
  const { x, y, width, height } = (await page.locator('#peStage').boundingBox())!
  await page.mouse.move(x + width * 0.45, y + height * 0.42)
  await page.mouse.down()
  await page.mouse.move(x + width * 0.55, y + height * 0.42, { steps: 8 })
  await page.mouse.up()
  await tile.locator('.ed').waitFor()
}

test('a group is founded by the plus and joined on its card, a member brings somebody in, and whom the creator removes is heard no more', async () => {
  const people = await Promise.all(['anna', 'bert', 'clara'].map((name) => world.person(name)))
  const bert = people[1]!.page
  ;[anna, clara] = [people[0]!.page, people[2]!.page]
  const clarasAddress = await addressOf(clara)
  await acquaint(anna, bert)
  await add(bert, clarasAddress)
  await write(bert, 'Do you play?')

  await foundGroup(anna, 'Chess')
  await write(anna, 'Welcome')
  await anna.click('#chContact')
  await anna.locator('#groupListBox .segments button').first().click()
  await anna.locator('#mGroupList [data-close]').click()

  await accept(bert)
  await bubble(bert, 'Welcome').waitFor({ timeout: PATIENCE_MS })
  await write(bert, 'Thank you')
  // On a phone the invitation stands in another list than the one that she looks at.
  await clara.setViewportSize({ width: 390, height: 844 })
  await bert.click('#chContact')
  await bert.locator('#groupAddMember').click({ timeout: PATIENCE_MS })
  await bert.locator('#groupPicker .btn').first().click()
  // Nobody is left whom he could add.
  await bert.locator('#groupAddMember').waitFor({ state: 'detached' })
  await bert.locator('#mGroupList [data-close]').click()
  await clara.locator('.incard', { hasText: 'Chess' }).locator('.inopen').click({ timeout: PATIENCE_MS })
  await clara.locator('.group-invite.flash').waitFor()
  if (process.env['PICTURES']) await clara.screenshot({ path: `${process.env['PICTURES']}/invite-phone.png` })

  await accept(clara)
  await clara.setViewportSize({ width: 1280, height: 800 })
  await write(clara, 'Here I am')
  for (const page of [anna, bert]) await bubble(page, 'Here I am').waitFor({ timeout: 2 * PATIENCE_MS })
  expect(await talk(anna)).toEqual(['- Welcome', 'Thank you', 'Here I am'])

  // He writes once the others know, and before he does.
  await bert.context().setOffline(true)
  await anna.click('#chContact')
  await anna.locator('#groupListBox .people .row', { hasNot: anna.locator('.dim') }).first().locator('.danger').click()
  await anna.click('.dialog .btn.danger')
  await anna.locator('#mGroupList [data-close]').click()
  await write(anna, 'Your move')
  await bubble(clara, 'Your move').waitFor({ timeout: 2 * PATIENCE_MS })
  await write(bert, 'Anybody?')
  await bert.context().setOffline(false)
  await write(anna, 'Check')
  await bubble(clara, 'Check').waitFor({ timeout: 2 * PATIENCE_MS })
  for (const page of [anna, clara]) expect(await bubble(page, 'Anybody?').count()).toBe(0)
  expect(await row(anna, 'Chess').count()).toBe(1)
  await openFirstChat(anna)
}, 8 * PATIENCE_MS)

test('three photos, each edited, go to the group in one press and stand there in their order', { tags: 'long' }, async () => {
  const files = await Promise.all(['red', 'green', 'blue'].map((color, i) => photo(clara, `${color}.jpg`, color, 400 + 100 * i)))
  await clara.setInputFiles('#fileInput', files)
  for (const one of [0, 1, 2]) await coverPhoto(clara, one)
  await clara.click('#peSend')
  for (const place of [0, 1, 2]) {
    await anna.locator('#log .fcard button').first().click({ timeout: 2 * PATIENCE_MS })
    await anna.locator('#log .fimg').nth(place).waitFor()
  }
  // Each stands in its frame before it is decoded.
  const widths = () => anna.locator('#log .fimg').evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth))
  await expect.poll(widths, { timeout: PATIENCE_MS }).toEqual([400, 500, 600])
})
