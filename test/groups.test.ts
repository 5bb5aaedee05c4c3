/** Several people in one conversation: founded by the plus, joined by consent, left by the hand of its creator. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, add, addressOf, bubble, openFirstChat, PATIENCE_MS, talk, write } from './steps.ts'
import { openWorld, type World } from './world.ts'

let world: World
beforeAll(async () => void (world = await openWorld()))
afterAll(() => world?.end())

const row = (page: Page, name: string) => page.locator('#contacts .contact', { hasText: name })
const accept = async (page: Page): Promise<void> => {
  await page.locator('.group-invite .btn.primary').click({ timeout: 2 * PATIENCE_MS })
  await page.locator('#chName', { hasText: 'Chess' }).waitFor()
}

test('a group is founded by the plus and joined on its card, a member brings somebody in, and whom the creator removes is heard no more', async () => {
  const [anna, bert, clara] = (await Promise.all(['anna', 'bert', 'clara'].map((name) => world.person(name)))).map(({ page }) => page) as [Page, Page, Page]
  const clarasAddress = await addressOf(clara)
  await acquaint(anna, bert)
  await add(bert, clarasAddress)
  await write(bert, 'Do you play?')

  await anna.click('#btnAdd')
  await anna.click('#cmGroup')
  await anna.fill('#groupName', 'Chess')
  await anna.locator('#groupListBox .people .row').first().click()
  await anna.click('#groupCreateOk')
  await write(anna, 'Welcome')
  await anna.click('#chContact')
  await anna.locator('#groupListBox .tools .btn').first().click()
  await anna.locator('#mGroupList [data-close]').click()

  await accept(bert)
  await bubble(bert, 'Welcome').waitFor({ timeout: PATIENCE_MS })
  await write(bert, 'Thank you')
  await bert.click('#chContact')
  await bert.locator('#groupAddMember').click({ timeout: PATIENCE_MS })
  await bert.locator('#groupPicker .btn').first().click()
  await bert.locator('#mGroupList [data-close]').click()

  await accept(clara)
  await write(clara, 'Here I am')
  for (const page of [anna, bert]) await bubble(page, 'Here I am').waitFor({ timeout: 2 * PATIENCE_MS })
  expect(await talk(anna)).toEqual(['- Welcome', 'Thank you', 'Here I am'])

  // He writes once the others know, and before he does.
  await bert.context().setOffline(true)
  await anna.click('#chContact')
  await anna.locator('#groupListBox .people .row', { hasNot: anna.locator('.dim') }).first().locator('.danger').click()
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
})
