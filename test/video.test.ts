/** A film that a friend sends: it is fetched, played and saved; and a round one from the camera, which is seen once. */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, PATIENCE_MS } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  world = await openWorld()
  const people = await Promise.all([world.person('anna', { size: PHONE, installed: true, stored: { zelna_rec_kind: 'circle' } }), world.person('bert')])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  await acquaint(anna, bert)
})
afterAll(() => world?.end())

/** Red, then blue. */
async function film(page: Page): Promise<{ name: string; mimeType: string; buffer: Buffer }> {
  const bytes = await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 180 })
    const pen = canvas.getContext('2d')!
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm;codecs=vp8' })
    const pieces: Blob[] = []
    recorder.ondataavailable = ({ data }) => pieces.push(data)
    const stopped = new Promise((resolve) => { recorder.onstop = resolve })
    recorder.start()
    for (let frame = 0; frame < 80; frame++) {
      pen.fillStyle = frame < 40 ? '#f00' : '#00f'
      pen.fillRect(0, 0, 320, 180)
      await new Promise((resolve) => { setTimeout(resolve, 40) })
    }
    recorder.stop()
    await stopped
    return [...new Uint8Array(await new Blob(pieces).arrayBuffer())]
  })
  return { name: 'Holiday at home.avi', mimeType: 'video/webm', buffer: Buffer.from(bytes) }
}

const player = (page: Page) => page.locator('.lightbox.vready video')
/** The colour in the middle of what is shown. */
const colour = (page: Page): Promise<string> => player(page).evaluate((video: HTMLVideoElement) => {
  const pen = Object.assign(document.createElement('canvas'), { width: 1, height: 1 }).getContext('2d')!
  pen.drawImage(video, 0, 0, 1, 1)
  const [red = 0, , blue = 0] = pen.getImageData(0, 0, 1, 1).data
  return red > blue ? 'red' : 'blue'
})

test('a film is fetched by a press, plays, goes where the slider is put, and is saved as what it is', async () => {
  await anna.setInputFiles('#fileInput', await film(anna))
  await anna.locator('#log .vtile[data-vs=ready] .vposter:not([hidden])').waitFor()

  const tile = bert.locator('#log .vtile')
  await tile.waitFor()
  expect(await tile.locator('.vchip').innerText()).toMatch(/^0:0[2-9] · /)
  // Nothing but the blur came by itself.
  expect(await tile.locator('.vposter').getAttribute('src')).toMatch(/^data:image/)
  await tile.locator('button').click()
  await bert.locator('#log .vtile[data-vs=ready]').waitFor()
  await tile.locator('button').click()
  await player(bert).waitFor()
  await expect.poll(() => player(bert).evaluate((video: HTMLVideoElement) => video.ended)).toBe(true)
  expect(await colour(bert)).toBe('blue')

  const slider = bert.locator('.vseek')
  await slider.focus()
  await bert.keyboard.press('Home')
  await expect.poll(() => colour(bert)).toBe('red')

  const [saved] = await Promise.all([
    bert.waitForEvent('download'),
    bert.locator('.lbdock button', { has: bert.locator('use[href="#i-download"]') }).click(),
  ])
  expect(saved.suggestedFilename()).toBe('video.webm')
  await bert.keyboard.press('Escape')
  await bert.locator('.lightbox').waitFor({ state: 'detached' })
}, 3 * PATIENCE_MS)

test('a file that lacks its end is refused with a sentence, and nothing of it leaves', async () => {
  const whole = await film(anna)
  const before = await anna.locator('#log .vtile').count()
  await anna.setInputFiles('#fileInput', { ...whole, buffer: whole.buffer.subarray(0, whole.buffer.length / 2) })
  await anna.locator('.toast').waitFor()
  expect(await anna.locator('#log .vtile').count()).toBe(before)
}, 2 * PATIENCE_MS)

test('a round film of oneself arrives, plays to its end, and is gone on both sides after its time', async () => {
  await anna.click('#btnSend.rec.circle')
  await anna.locator('#circleDur', { hasText: '0:02' }).waitFor()
  await anna.click('#circleStop')
  await anna.click('#circleSend')

  const [mine, hers] = [anna, bert].map((page) => page.locator('#log .vround')) as [Locator, Locator]
  await hers.locator('video[src]').waitFor()
  await hers.locator('button').click()
  await expect.poll(() => hers.locator('video').evaluate((video: HTMLVideoElement) => video.ended)).toBe(true)
  // She learned that it was seen.
  await mine.locator('.vonce').waitFor({ state: 'detached' })
  for (const page of [anna, bert]) await page.evaluate(() => Object.assign(globalThis, { __skew: 31_000 }))
  for (const note of [mine, hers]) await note.waitFor({ state: 'detached' })
}, 3 * PATIENCE_MS)
