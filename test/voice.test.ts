/** What one says the other hears: a melody goes into one microphone, and its notes are looked for at the other side. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pcm16Wav } from '../src/voice/playing/wav.ts'
import { acquaint, PATIENCE_MS } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

const NOTES = [440, 587, 784, 988]
const RATE = 48_000
/** Short notes that swell and fade: a browser takes a steady tone for noise and removes it. */
const melody = Float32Array.from({ length: RATE * 1.6 }, (_, at) => {
  const second = at / RATE
  const within = (second % 0.4) / 0.4
  return 0.5 * Math.sin(Math.PI * within) * Math.sin(2 * Math.PI * NOTES[Math.floor(second / 0.4)]! * second)
})

const home = mkdtempSync(join(tmpdir(), 'zelna-melody-'))
let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  const microphone = join(home, 'melody.wav')
  writeFileSync(microphone, new Uint8Array(pcm16Wav(melody, RATE)))
  world = await openWorld()
  const people = await Promise.all([world.person('anna', { microphone, size: PHONE }), world.person('bert')])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  await bert.addInitScript(listenIn)
  await bert.evaluate(listenIn)
  await acquaint(anna, bert)
})
afterAll(async () => {
  rmSync(home, { recursive: true, force: true })
  await world?.end()
})

/** Keeps hold of whatever plays, to look at its spectrum. */
function listenIn(): void {
  const real = HTMLMediaElement.prototype.play
  HTMLMediaElement.prototype.play = function (this: HTMLMediaElement) {
    Object.assign(window, { player: this })
    return real.call(this)
  }
}

const elapsed = async (page: Page): Promise<number> => {
  const [minutes, seconds] = (await page.locator('#voiceDur').innerText()).split(':')
  return Number(minutes) * 60 + Number(seconds)
}

async function record(page: Page, seconds: number): Promise<void> {
  await page.locator('#btnRec, #btnSend.rec').filter({ visible: true }).click()
  await expect.poll(() => elapsed(page), { timeout: PATIENCE_MS }).toBeGreaterThanOrEqual(seconds)
}

/** The loudest pitches of the next seconds, as the listener hears them. */
const heard = (page: Page, seconds: number): Promise<number[]> => page.evaluate(async (span) => {
  const { player } = window as unknown as { player: HTMLAudioElement & { captureStream(): MediaStream } }
  while (!(player.currentTime > 0.1)) await new Promise((done) => setTimeout(done, 20))
  const context = new AudioContext()
  const ear = new AnalyserNode(context, { fftSize: 4096, smoothingTimeConstant: 0 })
  context.createMediaStreamSource(player.captureStream()).connect(ear)
  const loud = new Float32Array(ear.frequencyBinCount)
  const pitches: number[] = []
  const end = performance.now() + span * 1000
  while (performance.now() < end) {
    await new Promise((done) => setTimeout(done, 40))
    ear.getFloatFrequencyData(loud)
    const peak = loud.indexOf(Math.max(...loud))
    if (loud[peak]! > -60) pitches.push((peak * context.sampleRate) / ear.fftSize)
  }
  await context.close()
  return pitches
}, seconds)

/** How many of them are notes of the melody, and which were there. */
function onMelody(pitches: readonly number[]): { share: number; notes: number[] } {
  const found = pitches.flatMap((pitch) => NOTES.find((note) => Math.abs(pitch - note) < note * 0.035) ?? [])
  return { share: found.length / Math.max(1, pitches.length), notes: NOTES.filter((note) => found.includes(note)) }
}

test('a recording with a pause arrives with its wave and length, sounds as it was spoken at any speed, and the next one follows', async () => {
  await record(anna, 4)
  await anna.click('#voicePause')
  const before = await elapsed(anna)
  await anna.waitForTimeout(1500)
  expect(await elapsed(anna)).toBe(before)
  await anna.click('#voicePause')
  await expect.poll(() => elapsed(anna), { timeout: PATIENCE_MS }).toBeGreaterThanOrEqual(8)
  await anna.click('#voiceSend')

  await record(anna, 2)
  await anna.click('#voiceSend')

  const notes = bert.locator('#log .msg.them .vcard')
  await notes.nth(1).waitFor()
  const note = notes.first()
  const [length] = (await note.locator('.vdur').innerText()).match(/\d+$/)!
  expect(Number(length)).toBeGreaterThanOrEqual(8)
  expect(Number(length)).toBeLessThanOrEqual(10)
  expect(await note.locator('.vwave > i').count()).toBeGreaterThan(28)

  await note.locator('.vplay').click()
  await bert.locator('#miniPlay').waitFor()
  const plain = onMelody(await heard(bert, 2.5))
  await bert.click('#pmRate')
  await bert.click('#pmRate')
  const fast = onMelody(await heard(bert, 1.5))
  for (const { share, notes } of [plain, fast]) {
    expect(notes).toEqual(NOTES)
    expect(share).toBeGreaterThan(0.7)
  }
  // The second follows by itself, and then there is silence.
  await notes.nth(1).locator('.vwave > .on').first().waitFor()
  await bert.locator('#miniPlay').waitFor({ state: 'hidden' })
}, 4 * PATIENCE_MS)

test('what plays stays at hand when the person goes back to the list', async () => {
  await anna.locator('.vplay').first().click()
  await anna.locator('#miniPlay.inchat').waitFor()
  await anna.click('#chBack')
  const player = anna.locator('#miniPlay:not(.inchat)')
  await player.waitFor()
  const foot = await player.evaluate((node) => node.getBoundingClientRect().bottom)
  expect(foot).toBeLessThanOrEqual(await anna.locator('#contacts').evaluate((node) => node.getBoundingClientRect().top))
  await anna.click('#pmClose')
  await player.waitFor({ state: 'hidden' })
})
