/** What is new counts as read once it was before somebody's eyes, and whoever parts from a group sees that it is being said. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, bubble, foundGroup, joinGroup, openFirstChat, untilLit, write } from './steps.ts'
import { openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
let anna: Person
let boris: Person
beforeAll(async () => {
  world = await openWorld()
  ;[anna, boris] = await Promise.all([world.person('anna', { size: PHONE, language: 'en' }), world.person('boris', { language: 'en' })])
  await acquaint(boris.page, anna.page)
})
afterAll(() => world?.end())

test('new texts stay unread for whoever a search leads to an old word, until they go down to them', async () => {
  const { page } = anna
  for (const text of ['The harbour', 'The ferry', 'The island']) await write(boris.page, text + '\n.'.repeat(50))
  await bubble(page, 'The island').waitFor()
  await page.click('#chBack')
  for (const text of ['Are you there?', 'Call me']) await write(boris.page, text)
  const badge = page.locator('#contacts .badge', { hasText: '2' })
  await badge.waitFor()
  // There the search is always in view.
  await page.click('[data-nav=contacts]')
  await page.fill('#search', 'harbour')
  await untilLit(page, 'The harbour', () => page.locator('.found').first().click())
  await page.locator('#log .msg:not(.flash)', { hasText: 'The harbour' }).waitFor()
  await page.click('#chBack')
  await page.click('[data-nav=chats]')
  expect(await badge.count()).toBe(1)
  await openFirstChat(page)
  await bubble(page, 'Call me').waitFor()
  await badge.waitFor({ state: 'detached' })
})

test('whoever leaves a group reads that it is being sent, until the first member knows', async () => {
  await anna.page.click('#chBack')
  await foundGroup(anna.page, 'Sailing')
  await joinGroup(boris.page)
  await boris.page.locator('#chName', { hasText: 'Sailing' }).waitFor()
  await write(boris.page, 'Ahoy')
  await bubble(anna.page, 'Ahoy').waitFor()
  for (const person of [boris, anna]) {
    const { page } = person
    await page.click('#chContact')
    await page.locator('#groupManaged h3', { hasText: person === anna ? '1' : '2' }).waitFor()
    await page.locator('#mGroupList .row.danger').click()
    await page.locator('.dialog .btn.danger').click()
    if (person === boris) await page.locator('#groupParting').waitFor()
    await page.locator('#mGroupList.show').waitFor({ state: 'hidden' })
    expect(await page.locator('#contacts .contact', { hasText: 'Sailing' }).count()).toBe(0)
  }
})
