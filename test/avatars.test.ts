// @module-tag long
/** The picture that people show of themselves: chosen, seen by those who may, and hidden again. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, openFirstChat, PATIENCE_MS } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

/** Presence, request and answer each wait for a while, so that nobody can tell what led to what. */
const ARRIVAL_MS = 3 * PATIENCE_MS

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

/** A wide photo: red, and green in the middle third. */
const photo = (page: Page): Promise<string> => page.evaluate(() => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 1500, height: 500 })
  const pen = canvas.getContext('2d')!
  for (const [color, x] of [['#f00', 0], ['#0a0', 500], ['#f00', 1000]] as const) {
    pen.fillStyle = color
    pen.fillRect(x, 0, 500, 500)
  }
  return canvas.toDataURL('image/jpeg').split(',')[1]!
})

const faces = (page: Page) => page.locator('#contacts .contact .avatar > img')

test('a picture is seen by whom its owner showed in the list, and is gone when they are shown it no longer', async () => {
  await anna.click('#btnProfile')
  await anna.click('#myAvBtn')
  const choosing = anna.waitForEvent('filechooser')
  await anna.click('#myAvChoose')
  await (await choosing).setFiles({ name: 'me.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(await photo(anna), 'base64') })
  await anna.click('#avcSet')
  // Whom she added is ticked.
  const row = anna.locator('#avAudList .row')
  await expect.poll(() => row.locator('input').isChecked()).toBe(true)
  await anna.locator('#mAvWho .btn.primary').click()
  await anna.locator('#btnProfile > img').waitFor()
  await anna.keyboard.press('Escape')

  // He never added her: in her card he accepts the exchange.
  await bert.click('#chName')
  await bert.check('#ctAvShare')
  await bert.keyboard.press('Escape')
  await bert.locator('#chAvp > img').waitFor({ timeout: ARRIVAL_MS })
  await bert.click('#chBack')
  await faces(bert).waitFor()
  const middle = await faces(bert).evaluate((image: HTMLImageElement) => {
    const pen = Object.assign(document.createElement('canvas'), { width: 3, height: 1 }).getContext('2d')!
    pen.drawImage(image, 0, 0, 3, 1)
    return [image.naturalWidth, ...[0, 1, 2].map((x) => pen.getImageData(x, 0, 1, 1).data[1]! > 120)]
  })
  expect(middle).toEqual([512, true, true, true])

  await openFirstChat(anna)
  await anna.click('#chName')
  await anna.uncheck('#ctAvShare')
  await faces(bert).waitFor({ state: 'detached', timeout: ARRIVAL_MS })
  expect(await bert.locator('#contacts .contact .avatar').first().innerText()).not.toBe('')
}, 8 * PATIENCE_MS)
