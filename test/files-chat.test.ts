/** What people see of files: pressed in one go, fetched, opened, passed on, deleted. */
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { join, segment, tiff } from '../src/media/image/pictures.fixture.ts'
import { isMetadataFree, isVideoMetadataFree } from '../src/media/index.ts'
import { phoneVideo } from '../src/media/strip/videos.fixture.ts'
import { acquaint, choose, PATIENCE_MS, photo, write } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  world = await openWorld()
  const people = await Promise.all([world.person('anna'), world.person('bert', { size: PHONE })])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  await acquaint(anna, bert)
})
afterAll(() => world?.end())

const named = (page: Page, name: string) => page.locator('#log .msg').filter({ has: page.locator(`.fname:text-is("${name}"), img[alt="${name}"]`) })

test('a text and three photos pressed in one go arrive whole and in order', async () => {
  // Their own names would say when they were taken.
  const sizes = { 'photo.jpg': 400, 'photo-2.jpg': 500, 'photo-3.jpg': 600 }
  const files = await Promise.all(['red', 'green', 'blue'].map((color, i) => photo(anna, `${color}.jpg`, color, 400 + 100 * i)))
  await write(anna, 'Look')
  await anna.setInputFiles('#fileInput', files)
  await anna.click('#peSend')
  for (const [name, width] of Object.entries(sizes)) {
    const message = named(bert, name)
    await message.locator('.fcard button').click()
    const image = message.locator('img')
    await image.waitFor()
    await expect.poll(() => image.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(width)
  }
  const order = await bert.locator('#log .msg.them').evaluateAll((all) =>
    all.map((one) => one.querySelector('img')?.alt ?? one.querySelector('.text')?.textContent))
  expect(order).toEqual(['Hello', 'Look', ...Object.keys(sizes)])
  await named(bert, 'photo.jpg').locator('img').click()
  // The others stand beside it, round and round.
  for (const [name, place] of [['photo.jpg', '1 / 3'], ['photo-3.jpg', '3 / 3']] as const) {
    await bert.locator(`#lightbox img[alt="${name}"]`).waitFor()
    expect(await bert.locator('#lbCount').textContent()).toBe(place)
    await bert.keyboard.press('ArrowLeft')
  }
  await bert.keyboard.press('Escape')
  await bert.locator('.lightbox').waitFor({ state: 'detached' })
}, 3 * PATIENCE_MS)

test('a photo that its author takes back leaves the viewer as well', async () => {
  await named(bert, 'photo-2.jpg').locator('img').click()
  await bert.locator('#lightbox img[alt="photo-2.jpg"]').waitFor()
  await choose(anna, named(anna, 'photo-2.jpg'), 'common.delete')
  await anna.click('#delMsgOk')
  await bert.locator('.lightbox').waitFor({ state: 'detached' })
})

test('a file is saved on the other side under its name and with the same bytes', async () => {
  const buffer = randomBytes(2 * 2 ** 20)
  await anna.setInputFiles('#fileInput', { name: 'plans.dat', mimeType: 'text/html', buffer })
  const message = named(bert, 'plans.dat')
  await message.locator('.fcard button').click()
  await bert.locator('#log .msg', { has: bert.locator('.fcard[data-state=here]') }).waitFor()
  const saving = bert.waitForEvent('download')
  await message.locator('.fcard button').click()
  const saved = await saving
  expect(saved.suggestedFilename()).toBe('plans.dat')
  expect(readFileSync(await saved.path()).equals(buffer)).toBe(true)

  // Later it is found again in the sheet of the person who sent it.
  await bert.click('#chContact')
  await bert.click('#mContact summary')
  const again = bert.waitForEvent('download')
  await bert.locator('#ctFiles .row', { hasText: 'plans.dat' }).click()
  expect(readFileSync(await (await again).path()).equals(buffer)).toBe(true)
  await bert.keyboard.press('Escape')
}, 3 * PATIENCE_MS)

test('a photo goes on into a chat with two presses, and a file that is deleted for both is gone on both sides', async () => {
  await choose(bert, named(bert, 'photo.jpg'), 'menu.forward')
  await bert.locator('#fwdPickList .contact').click()
  await bert.click('#btnSend')
  await anna.locator('#log .msg.them .fname', { hasText: 'photo.jpg' }).waitFor()

  await choose(anna, named(anna, 'plans.dat'), 'common.delete')
  await anna.check('#delMsgAll')
  await anna.click('#delMsgOk')
  for (const page of [anna, bert]) await named(page, 'plans.dat').waitFor({ state: 'detached' })
}, 3 * PATIENCE_MS)

test('a photo and a video lose the place where they were taken before they leave', async () => {
  const { buffer: plain } = await photo(anna, 'beach.jpg', 'navy', 320)
  const place = segment(0xe1, join('Exif\0\0', tiff(1, { tag: 0x8825 })))
  const beach = Buffer.concat([plain.subarray(0, 2), place, plain.subarray(2)])
  const walk = Buffer.from(phoneVideo())
  expect([isMetadataFree(beach), await isVideoMetadataFree(asBlob(walk))]).toEqual([false, false])
  const before = await named(bert, 'photo.jpg').count()
  await anna.setInputFiles('#fileInput', [
    { name: 'beach.jpg', buffer: beach, mimeType: 'image/jpeg' }, { name: 'walk.mp4', buffer: walk, mimeType: 'video/mp4' },
  ])
  await anna.click('#peSend')
  // Their own names would say when they were taken.
  const film = bert.locator('#log .msg', { has: bert.locator('.vtile') })
  await film.waitFor()
  const arrived = async (message: Locator): Promise<Buffer> => {
    await message.locator('button').first().click()
    await message.locator('.vtile[data-vs=ready], .fimg').waitFor()
    const saving = bert.waitForEvent('download')
    await choose(bert, message, 'common.save')
    return readFileSync(await (await saving).path())
  }
  expect(isMetadataFree(await arrived(named(bert, 'photo.jpg').nth(before)))).toBe(true)
  expect(await isVideoMetadataFree(asBlob(await arrived(film)))).toBe(true)
}, 3 * PATIENCE_MS)

const asBlob = (bytes: Buffer): Blob => new Blob([new Uint8Array(bytes)])
