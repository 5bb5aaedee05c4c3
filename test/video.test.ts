// @module-tag long
/** A film that a friend sends: it is fetched, played and saved; and a round one from the camera, which is seen once. */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hevc, mov, mp4, webm } from './films.ts'
import { acquaint, ask, glimpse, PATIENCE_MS, press } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  world = await openWorld()
  // The stored setting makes Anna's button begin in the round film mode, which the first test
  // counts on.
  const people = await Promise.all([world.person('anna', { size: PHONE, installed: true, stored: { zelna_rec_kind: 'circle' } }), world.person('bert')])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  await acquaint(anna, bert)
})
afterAll(() => world?.end())

/**
 * Matches once the lightbox carries `vready`, so waiting for it also waits for a film that can be
 * shown.
 */
const player = (page: Page) => page.locator('.lightbox.vready video')
/** The colour in the middle of what is shown. */
const colour = (page: Page): Promise<string> => player(page).evaluate((video: HTMLVideoElement) => {
  // The whole frame is drawn onto a single pixel, and its red and blue are compared: 200 against
  // 30 gives 'red', and a tie gives 'blue'.
  const pen = Object.assign(document.createElement('canvas'), { width: 1, height: 1 }).getContext('2d')!
  pen.drawImage(video, 0, 0, 1, 1)
  const [red = 0, , blue = 0] = pen.getImageData(0, 0, 1, 1).data
  return red > blue ? 'red' : 'blue'
})

const pressed = (page: Page, icon: string) => page.locator('.lightbox button', { has: page.locator(`use[href="#i-${icon}"]`) }).click()

// The button starts as a circle, so a step to the right leaves that mode and a step to the left
// returns to it. With the mouse, 40 pixels to the left leave it and 40 to the right return, which
// gives the same pair again. It has to end as a circle, since the last test presses the button in
// that state.
test('what a swipe changes, voice or film, the arrows and a mouse change as well', async () => {
  const button = anna.locator('#btnSend.rec')
  await button.focus()
  const names = []
  for (const key of ['ArrowRight', 'ArrowLeft']) {
    await anna.keyboard.press(key)
    names.push(await button.getAttribute('class'))
  }
  const { x, y, width, height } = (await button.boundingBox())!
  for (const by of [-40, 40]) {
    await anna.mouse.move(x + width / 2, y + height / 2)
    await anna.mouse.down()
    // The way is split into five moves, so the page sees a drag and not a single jump.
    await anna.mouse.move(x + width / 2 + by, y + height / 2, { steps: 5 })
    await anna.mouse.up()
    names.push(await button.getAttribute('class'))
  }
  expect(names.map((one) => one!.includes('circle'))).toEqual([false, true, false, true])
})

// The three films are sent together and then handled one by one. At each tile the first press
// fetches the film and the second, once the tile is ready, opens the player. The films turn from
// red to blue, so the colour tells whether the end or the start is on show.
test('films are fetched by a press, play, go where the slider is put, fill the screen, and are saved as what they are', async () => {
  // Whatever its sender called it.
  await anna.setInputFiles('#fileInput', [{ ...webm, name: 'Holiday at home.avi' }, mp4, mov])
  await anna.locator('#log .vtile[data-vs=ready] .vposter:not([hidden])').nth(2).waitFor()

  const names: string[] = []
  for (const at of [0, 1, 2]) {
    const tile = bert.locator('#log .vtile').nth(at)
    await tile.waitFor()
    expect(await tile.locator('.vchip').innerText()).toMatch(/^0:02 · /)
    // Nothing but the blur came by itself.
    expect(await tile.locator('.vposter').getAttribute('src')).toMatch(/^data:image/)
    await tile.locator('button').click()
    await bert.locator('#log .vtile').nth(at).and(bert.locator('[data-vs=ready]')).waitFor()
    await tile.locator('button').click()
    await player(bert).waitFor()
    await expect.poll(() => player(bert).evaluate((video: HTMLVideoElement) => video.ended)).toBe(true)
    expect(await colour(bert)).toBe('blue')
    await bert.locator('.vseek').focus()
    // The film has ended on blue; red after Home proves that the slider moved the picture and not
    // just itself.
    await bert.keyboard.press('Home')
    await expect.poll(() => colour(bert)).toBe('red')

    await bert.keyboard.press('f')
    // The element that fills the screen contains the video, so the player's controls can come
    // along.
    await bert.waitForFunction(() => document.fullscreenElement?.querySelector('video'))
    await bert.keyboard.press('f')
    await bert.waitForFunction(() => !document.fullscreenElement)
    // The wait begins before the press, as a download that starts at once would otherwise be
    // missed. The same order is used for the film that cannot be played.
    const saving = bert.waitForEvent('download')
    await pressed(bert, 'download')
    names.push((await saving).suggestedFilename())
    await bert.keyboard.press('Escape')
    // The lightbox must be gone before the next round, or its player would be taken for that of
    // the next film.
    await bert.locator('.lightbox').waitFor({ state: 'detached' })
  }
  // Sorted, because the order of arrival is not the point. The film sent as "Holiday at home.avi"
  // is saved as video.webm, so the name follows the content.
  expect(names.sort()).toEqual(['video.mov', 'video.mp4', 'video.webm'])
}, 4 * PATIENCE_MS)

test('a film that this browser cannot decode gets a card that names its format, and can be saved', async () => {
  await anna.setInputFiles('#fileInput', hevc)
  // The fourth tile: the test before has left three, so this one cannot run alone.
  const tile = bert.locator('#log .vtile').nth(3)
  await tile.locator('button').click()
  await tile.and(bert.locator('[data-vs=ready]')).waitFor()
  await tile.locator('button').click()
  await bert.locator('.vsay', { hasText: 'HEVC' }).waitFor()
  const saving = bert.waitForEvent('download')
  await bert.locator('.vsay .btn').click()
  expect((await saving).suggestedFilename()).toBe('video.mp4')
  await bert.keyboard.press('Escape')
  await tile.locator('.vhint', { hasText: 'HEVC' }).waitFor()
})

test('a file that lacks its end is refused with a sentence, and nothing of it leaves', async () => {
  const before = await anna.locator('#log .vtile').count()
  // Half of the bytes keeps the beginning of a good file and cuts off the rest. The toast is
  // watched from before the file is chosen, so a short one is not missed.
  await glimpse(anna, '.toast', '', () => anna.setInputFiles('#fileInput', { ...mp4, buffer: mp4.buffer.subarray(0, mp4.buffer.length / 2) }))
  // It stood there from the press on.
  await expect.poll(() => anna.locator('#log .vtile').count()).toBe(before)
})

// Covers stopping at once, taking it anew, sending, a single viewing and the disappearance. In
// between, another contact is opened, so the film must keep the chat it was begun in.
test('a round film of oneself arrives, plays to its end, and is gone on both sides after its time', async () => {
  await anna.click('#btnSend.rec.circle')
  // However early it is stopped, what there is can be looked at.
  await anna.click('#circleDone')
  // As a notice may: what is taken anew goes to whom it was for all the same.
  await press(anna, '#savedPin .contact')
  await anna.click('#circleRetake')
  // Waits for at least two seconds of film: 0:00 and 0:01 do not match, while 0:02 does, and so
  // does 0:10 by its first digit.
  await anna.locator('#circleDur', { hasText: /0:(0[2-9]|[1-5])/ }).waitFor()
  await anna.click('#circleDone')
  await anna.click('#circleSend')
  await press(anna, '#contacts .contact')

  // The same film as each side shows it. Locators search anew at every use, so they may be made
  // before it has arrived.
  const [mine, hers] = [anna, bert].map((page) => page.locator('#log .vround')) as [Locator, Locator]
  await hers.locator('video[src]').waitFor()
  await hers.locator('button').click()
  await expect.poll(() => hers.locator('video').evaluate((video: HTMLVideoElement) => video.ended)).toBe(true)
  // She learned that it was seen.
  await mine.locator('.vonce').waitFor({ state: 'detached' })
  // Both pages are asked, since the film has to vanish on either side.
  for (const page of [anna, bert]) await ask(page, 'skew', 31_000)
  for (const note of [mine, hers]) await note.waitFor({ state: 'detached' })
}, 3 * PATIENCE_MS)
