/** Several people in one conversation. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, bubble, PATIENCE_MS, talk, write } from './steps.ts'
import { openWorld, type World } from './world.ts'

let world: World
beforeAll(async () => void (world = await openWorld()))
afterAll(() => world?.end())

const accept = async (page: Page): Promise<void> => {
  await page.locator('.group-invite .btn.primary').click({ timeout: 2 * PATIENCE_MS })
  await page.locator('#chName', { hasText: 'Chess' }).waitFor()
}

test('a group is founded by the plus, joined on its card, and read by all', async () => {
  const [anna, bert] = (await Promise.all(['anna', 'bert'].map((name) => world.person(name)))).map(({ page }) => page) as [Page, Page]
  await acquaint(anna, bert)

  await anna.click('#btnAdd')
  await anna.click('#cmGroup')
  await anna.fill('#groupName', 'Chess')
  await anna.locator('#groupListBox .people .row').first().click()
  await anna.click('#groupCreateOk')
  await write(anna, 'Welcome')

  await accept(bert)
  await bubble(bert, 'Welcome').waitFor({ timeout: PATIENCE_MS })
  await write(bert, 'Thank you')
  await bubble(anna, 'Thank you').waitFor({ timeout: PATIENCE_MS })
  expect(await talk(anna)).toEqual(['- Welcome', 'Thank you'])
})
