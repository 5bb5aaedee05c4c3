// @module-tag long
/** The first five minutes on a phone, of somebody who reads no instructions: a name, a friend who finds it, a group, and a photo in it. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addressOf, bubble, findName, foundGroup, joinGroup, openFirstChat, photo, takeName, write } from './steps.ts'
import { NAMED, openWorld, PHONE, type World } from './world.ts'

const MINUTES = 5

let world: World
beforeAll(async () => {
  world = await openWorld(NAMED)
})
afterAll(() => world?.end())

test(`a newcomer has a name, a friend who found it, a group and a photo in it within ${MINUTES} minutes`, { timeout: 600_000 }, async () => {
  const [{ page: nina }, { page: friend }] = await Promise.all([world.person('nina', { size: PHONE, language: 'en' }), world.person('otto', { size: PHONE, language: 'en' })])
  const began = Date.now()
  await addressOf(nina)
  await nina.click('#brandBtn')
  await takeName(nina, 'nina-new')
  await nina.locator('#mNick .seal').waitFor({ timeout: 240_000 })
  console.log(`a name after ${Math.round((Date.now() - began) / 1000)} s`)

  await addressOf(friend)
  // On a phone's chats the search is folded away.
  await friend.click('[data-nav=contacts]')
  await (await findName(friend, 'nina-new')).click()
  await write(friend, 'Is it you?')
  for (const sheet of ['#mNick', '#mProfile']) await nina.locator(`${sheet} [data-close]`).first().click()
  await openFirstChat(nina)
  await write(nina, 'It is')
  await bubble(friend, 'It is').waitFor()
  console.log(`a friend after ${Math.round((Date.now() - began) / 1000)} s`)

  await nina.click('#chBack')
  await foundGroup(nina, 'Sunday')
  await friend.click('#chBack')
  await friend.click('[data-nav=groups]')
  await joinGroup(friend)
  await nina.setInputFiles('#fileInput', await photo(nina, 'lake.jpg', 'teal', 500))
  await nina.click('#peSend')
  const picture = friend.locator('#log .msg').filter({ has: friend.locator('img[alt="photo.jpg"], .fname:text-is("photo.jpg")') })
  await picture.locator('.fcard button').click()
  await expect.poll(() => picture.locator('img').evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(500)
  const taken = (Date.now() - began) / 1000
  console.log(`all of it after ${Math.round(taken)} s`)
  expect(taken).toBeLessThan(MINUTES * 60)
})
