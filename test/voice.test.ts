// @module-tag long
/** What one says the other hears: a melody goes into one microphone, and its notes are looked for at the other side. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { heard, listenIn, onMelody, writeMelody } from './melody.ts'
import { acquaint, glimpse, openFirstChat, PATIENCE_MS } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

/**
 * These go into the microphone's file and are the ones looked for at the other end, so the two
 * cannot drift apart.
 */
const NOTES = [440, 587, 784, 988]
const home = mkdtempSync(join(tmpdir(), 'zelna-melody-'))
let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  // The file has to exist before Anna's browser is opened with it as her microphone.
  const microphone = writeMelody(join(home, 'melody.wav'), NOTES)
  world = await openWorld()
  // Bert's page gets `listenIn` through `before`, while Anna's needs no listening because the
  // sound is judged at his side alone.
  const people = await Promise.all([world.person('anna', { microphone, size: PHONE }), world.person('bert', { before: [listenIn] })])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  await acquaint(anna, bert)
})
afterAll(async () => {
  rmSync(home, { recursive: true, force: true })
  // The world is missing if its opening failed; the melody's folder is removed either way.
  await world?.end()
})

/**
 * Turns the clock of the recording sheet into seconds: "1:05" becomes 65.
 */
const elapsed = async (page: Page): Promise<number> => {
  const [minutes, seconds] = (await page.locator('#voiceDur').innerText()).split(':')
  return Number(minutes) * 60 + Number(seconds)
}

/**
 * Which of the two buttons is visible depends on the layout, so the visible one is pressed. It
 * returns with the recording still running, at the given number of seconds or a little later.
 */
async function record(page: Page, seconds: number): Promise<void> {
  await page.locator('#btnRec, #btnSend.rec').filter({ visible: true }).click()
  await expect.poll(() => elapsed(page), { timeout: PATIENCE_MS }).toBeGreaterThanOrEqual(seconds)
}

test('a recording with a pause arrives with its wave and length, sounds as it was spoken at any speed, and the next one follows', async () => {
  await record(anna, 4)
  await anna.click('#voicePause')
  const before = await elapsed(anna)
  // Longer than one second, so a clock that went on through the pause would show another number.
  await anna.waitForTimeout(1500)
  expect(await elapsed(anna)).toBe(before)
  await anna.click('#voicePause')
  await expect.poll(() => elapsed(anna), { timeout: PATIENCE_MS }).toBeGreaterThanOrEqual(8)
  // Paused again before the clock is read, so `spoken` cannot fall behind between the reading and
  // the sending.
  await anna.click('#voicePause')
  const spoken = await elapsed(anna)
  await anna.click('#voiceSend')

  await record(anna, 2)
  await anna.click('#voiceSend')

  const notes = bert.locator('#log .msg.them .vcard')
  await notes.nth(1).waitFor()
  const note = notes.first()
  // Takes the digits at the end, so "0:08" gives 8. That is the whole length only while the
  // recording stays under a minute, as this one does.
  const [length] = (await note.locator('.vdur').innerText()).match(/\d+$/)!
  // Rounded, while the sheet counts whole seconds.
  expect([spoken, spoken + 1]).toContain(Number(length))
  expect(await note.locator('.vwave > i').count()).toBeGreaterThan(28)

  await note.locator('.vplay').click()
  await bert.locator('#miniPlay').waitFor()
  // Listened to once at the plain speed and once after two presses of the rate button. Both must
  // yield the four notes in order, so a faster playback that shifted the pitch would fail.
  const plain = onMelody(NOTES, await heard(bert, 2.5))
  await bert.click('#pmRate')
  await bert.click('#pmRate')
  // Back to the start: nobody knows how far it got meanwhile.
  await note.locator('.vwave').click({ position: { x: 1, y: 5 } })
  const fast = onMelody(NOTES, await heard(bert, 1.5))
  for (const { share, notes } of [plain, fast]) {
    expect(notes).toEqual(NOTES)
    expect(share).toBeGreaterThan(0.7)
  }
  // The second follows by itself, and then there is silence.
  await notes.nth(1).locator('.vwave > .on').first().waitFor()
  await bert.locator('#miniPlay').waitFor({ state: 'hidden' })
}, 4 * PATIENCE_MS)

test('a second tab and a lost network take nothing of a recording, and it leaves by the press alone', async () => {
  // The number of notes Anna has already also serves as the index of the next one, since nth()
  // counts from zero.
  const before = await anna.locator('#log .msg.them .vcard').count()
  await record(bert, 1)
  const second = await bert.context().newPage()
  await second.goto(world.url)
  await second.waitForSelector('#tabBanner', { state: 'visible' })
  await openFirstChat(second)
  // Pressing record in the second tab must bring up a toast, while the recording in the first goes
  // on.
  await glimpse(second, '.toast', '', () => second.click('#btnRec'))
  await second.close()
  await bert.bringToFront()

  await bert.context().setOffline(true)
  const at = await elapsed(bert)
  // Two more seconds without a network show that recording does not depend on it.
  await expect.poll(() => elapsed(bert), { timeout: PATIENCE_MS }).toBeGreaterThanOrEqual(at + 2)
  await bert.click('#voiceSend')
  await bert.locator('#log .msg.me .vcard').waitFor()
  // Bert already sees his note, but with the network gone it cannot have reached Anna. Once he is
  // online again it has to arrive without another press.
  expect(await anna.locator('#log .msg.them .vcard').count()).toBe(before)
  await bert.context().setOffline(false)
  const [, length] = (await anna.locator('#log .msg.them .vcard .vdur').nth(before).innerText()).match(/(\d+)$/)!
  // The length covers the seconds recorded offline too, so nothing was cut when the network went.
  expect(Number(length)).toBeGreaterThanOrEqual(at + 2)
}, 4 * PATIENCE_MS)

test('what plays stays at hand when the person goes back to the list', async () => {
  await anna.locator('.vplay').first().click()
  await anna.locator('#miniPlay.inchat').waitFor()
  await anna.click('#chBack')
  const player = anna.locator('#miniPlay:not(.inchat)')
  await player.waitFor()
  const foot = await player.evaluate((node) => node.getBoundingClientRect().bottom)
  // The player's lower edge may touch the list's upper edge but not pass it, so no contact is
  // covered.
  expect(foot).toBeLessThanOrEqual(await anna.locator('#contacts').evaluate((node) => node.getBoundingClientRect().top))
  await anna.click('#pmClose')
  await player.waitFor({ state: 'hidden' })
})
