/** Two people call each other: each has a melody in the microphone, and the other hears it. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { heard, listenIn, onMelody, writeMelody } from './melody.ts'
import { acquaint, PATIENCE_MS } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

const MELODIES = { anna: [440, 587, 784, 988], bert: [494, 659, 880, 1175] }
const home = mkdtempSync(join(tmpdir(), 'zelna-calls-'))
let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  world = await openWorld()
  const person = (name: keyof typeof MELODIES, size = {}) =>
    world.person(name, { microphone: writeMelody(join(home, `${name}.wav`), MELODIES[name]), ...size })
  const people = await Promise.all([person('anna', { size: PHONE, stored: { zelna_calls: '1' } }), person('bert')])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  for (const page of [anna, bert]) {
    await page.addInitScript(listenIn)
    await page.evaluate(listenIn)
  }
  await acquaint(anna, bert)
})
afterAll(async () => {
  rmSync(home, { recursive: true, force: true })
  await world?.end()
})

test('a call is off until it is allowed, then a melody arrives both ways, and each chat keeps a line of it', async () => {
  expect(await bert.locator('#chCall').isVisible()).toBe(false)
  await bert.click('#btnSettings')
  await bert.click('#setTabs [data-tab="sec"]')
  await bert.locator('#callToggle').check()
  await bert.click('#setClose')
  await bert.locator('#chCall').waitFor()

  await anna.click('#chCall')
  await bert.locator('#callAccept').click({ timeout: PATIENCE_MS })
  for (const page of [anna, bert]) await page.locator('#callStatus', { hasText: /^00:0/ }).waitFor({ timeout: PATIENCE_MS })

  const [atAnna, atBert] = await Promise.all([heard(anna, 20), heard(bert, 20)])
  for (const { share, notes, whole } of [
    { ...onMelody(MELODIES.bert, atAnna), whole: MELODIES.bert }, { ...onMelody(MELODIES.anna, atBert), whole: MELODIES.anna },
  ]) {
    expect(notes).toEqual(whole)
    expect(share).toBeGreaterThan(0.7)
  }

  await bert.click('#callHangup')
  for (const page of [anna, bert]) {
    await page.locator('#callOverlay').waitFor({ state: 'hidden' })
    await page.locator('#log .msg.call', { hasText: /0:[23]\d/ }).waitFor()
  }
}, 4 * PATIENCE_MS)
