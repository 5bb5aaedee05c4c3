/** Two people call each other: each has a melody in the microphone, and the other hears it. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { canHide, hide } from './hiding.ts'
import { noteSent, streamOf } from './line.ts'
import { heard, listenIn, onMelody, writeMelody } from './melody.ts'
import { acquaint, PATIENCE_MS, press } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

const MELODIES = { anna: [440, 587, 784, 988], bert: [494, 659, 880, 1175] }
/** As long as the melody: people do not talk all the time. */
const PAUSE = [0, 0, 0, 0]
const home = mkdtempSync(join(tmpdir(), 'zelna-calls-'))
let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  world = await openWorld()
  const person = (name: keyof typeof MELODIES, look = {}) =>
    world.person(name, { microphone: writeMelody(join(home, `${name}.wav`), [...MELODIES[name], ...PAUSE]), before: [listenIn, noteSent, canHide], ...look })
  const people = await Promise.all([person('anna', { size: PHONE, stored: { zelna_calls: '1' } }), person('bert')])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  await acquaint(anna, bert)
})
afterAll(async () => {
  rmSync(home, { recursive: true, force: true })
  await world?.end()
})

const talking = () => Promise.all([anna, bert].map((page) => page.locator('#callStatus', { hasText: /^\d\d:/ }).waitFor({ timeout: PATIENCE_MS })))

/** Each hears the other's melody, and little else. */
async function hearEachOther(seconds: number): Promise<void> {
  const [atAnna, atBert] = await Promise.all([heard(anna, seconds), heard(bert, seconds)])
  for (const [melody, pitches] of [[MELODIES.bert, atAnna], [MELODIES.anna, atBert]] as const) {
    const { share, notes } = onMelody(melody, pitches)
    expect(notes).toEqual(melody)
    expect(share).toBeGreaterThan(0.7)
  }
}

/** After a broken line: the whole melody is there again. The call ends by itself where that takes too long. */
const hearAgain = () => Promise.all(([[anna, MELODIES.bert], [bert, MELODIES.anna]] as const).map(([page, melody]) =>
  expect.poll(async () => onMelody(melody, await heard(page, 3.2)).notes, { timeout: PATIENCE_MS }).toEqual(melody)))

test('a call is off until it is allowed, then a melody arrives both ways, and each chat keeps a line of it', async () => {
  expect(await bert.locator('#chCall').isVisible()).toBe(false)
  await bert.click('#btnSettings')
  await bert.click('#setTabs [data-tab="priv"]')
  await bert.locator('#callToggle').check()
  await bert.click('#setClose')
  await bert.locator('#chCall').waitFor()

  await anna.click('#chCall')
  // By the second half "Hang up" stands there.
  await bert.locator('#callAccept').dblclick({ timeout: PATIENCE_MS })
  await talking()
  await hearEachOther(20)

  // Whoever watches the line learns neither when somebody talks nor that they are muted.
  const spoken = await streamOf(bert)
  const picture = bert.locator('#callMute use')
  expect(await picture.getAttribute('href')).toBe('#i-mic')
  await bert.click('#callMute')
  expect(await picture.getAttribute('href')).toBe('#i-mic-off')
  await bert.waitForTimeout(6000)
  const muted = await streamOf(bert)
  expect(spoken.sizes).toHaveLength(1)
  expect(muted.sizes).toEqual(spoken.sizes)
  for (const { perSecond } of [spoken, muted]) expect(Math.abs(perSecond - 25)).toBeLessThan(5)
  expect(await heard(anna, 2)).toEqual([])

  await bert.click('#callHangup')
  for (const page of [anna, bert]) {
    await page.locator('#callOverlay').waitFor({ state: 'hidden' })
    await page.locator('#log .msg.call', { hasText: /(?<!\d)(0:[2-5]|[1-9]:)\d/ }).waitFor()
  }
}, 4 * PATIENCE_MS)

test('when both press at once one phone rings, and the call outlives a hidden tab, the death of its server and a gap in the network', { tags: 'long', timeout: 4 * PATIENCE_MS }, async () => {
  // By the time that the second comes to it, the other's call may lie over the button.
  await Promise.all([anna, bert].map((page) => press(page, '#chCall')))
  // Only watched: a press that waited on the other phone would take the next call there.
  const callee = await Promise.race([anna, bert].map(async (page) => {
    await page.locator('#callAccept').waitFor({ timeout: PATIENCE_MS })
    return page
  }))
  await callee.click('#callAccept')
  await talking()
  expect(await (callee === anna ? bert : anna).locator('#callAccept').isVisible()).toBe(false)

  await hide(bert, true)
  await hearEachOther(6)
  await hide(bert, false)

  const { to } = await streamOf(anna)
  await world.relays.find(({ line }) => line.includes(new URL(to).host))!.stop()
  await hearAgain()

  await anna.context().setOffline(true)
  await anna.waitForTimeout(5000)
  await anna.context().setOffline(false)
  await hearAgain()
  await talking()
  await anna.click('#callHangup')
  await bert.locator('#callOverlay').waitFor({ state: 'hidden' })
})

test('a call lets a recording wait, and whoever declines it is told apart from nobody there', { tags: 'long' }, async () => {
  await bert.click('#btnRec')
  const length = bert.locator('#voiceDur')
  await length.filter({ hasText: /0:0[2-9]/ }).waitFor()
  await anna.click('#chCall')
  await bert.locator('#callDecline').click({ timeout: PATIENCE_MS })
  await anna.locator('#log .msg.call', { hasText: 'отклонён' }).waitFor()
  const recorded = await length.innerText()
  await bert.waitForTimeout(2000)
  expect(await length.innerText()).toBe(recorded)
  await bert.click('#voiceSend')
  await anna.locator('#log .msg.them .vcard').waitFor()
})
