/**
 * A call between two browsers, while one of them types: how long a sound takes from mouth to ear, and whether that stays so;
 * whether the melodies arrive whole; what a call costs the processor. `MINUTES=10 npm run bench calls` talks for that long.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../../src/base/time.ts'
import { JitterBuffer } from '../../src/calls/media/jitter.ts'
import { PlayoutRing } from '../../src/calls/media/ring.ts'
import { heard, listenIn, onMelody, writeMelody } from '../../test/melody.ts'
import { acquaint } from '../../test/steps.ts'
import { openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { heading, median, ms, row } from './table.ts'

const MINUTES = Number(process.env.MINUTES) || 1
const RATE = 48_000
const LISTEN_MS = 20_000
/** A block of the microphone, a frame of the codec, and what waits for the even rhythm of the ear. */
const PRESCRIBED = { microphone: 20, frame: 40, 'waiting frames': 80 }
const MELODIES = [[440, 587, 784, 988], [494, 659, 880, 1175]]
/** After it the first note begins out of silence. */
const PAUSE = [0, 0, 0, 0, 0, 0]

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))

/** In the page, before it runs: keeps the microphone and the thread of the sound. */
function keepEnds(): void {
  const devices = navigator.mediaDevices
  const open = devices?.getUserMedia.bind(devices)
  if (devices) {
    devices.getUserMedia = async (wanted) => {
      const mouth = await open(wanted)
      Object.assign(window, { mouth })
      return mouth
    }
  }
  const real = Worker.prototype.postMessage
  Worker.prototype.postMessage = function (this: Worker, order: object, moved: never) {
    if ('play' in order) Object.assign(window, { thread: this })
    real.call(this, order, moved)
  }
}

interface Ends {
  mouth: MediaStream
  /** What plays. */
  player: AudioNode
  /** Decodes what arrives. */
  thread?: Worker
}

/** When the melody begins anew at this end, by the clock that both browsers share. */
const beginnings = (page: Page, end: 'mouth' | 'player'): Promise<number[]> => page.evaluate(async ([which, span]) => {
  const held = (window as unknown as Ends)[which]
  const context = held instanceof AudioNode ? held.context : new AudioContext()
  const source = held instanceof AudioNode ? held : (context as AudioContext).createMediaStreamSource(held)
  const meter = new AnalyserNode(context, { fftSize: 4096 })
  source.connect(meter)
  const samples = new Float32Array(meter.fftSize)
  const found: number[] = []
  const until = performance.now() + span
  let loudAt = performance.timeOrigin + performance.now()
  while (performance.now() < until) {
    await new Promise((done) => setTimeout(done, 5))
    const at = performance.timeOrigin + performance.now()
    meter.getFloatTimeDomainData(samples)
    const isLoud = (one: number): boolean => Math.abs(one) > 0.05
    const timeOf = (index: number): number => at - ((samples.length - index) * 1000) / context.sampleRate
    const first = samples.findIndex(isLoud)
    if (first < 0) continue
    if (first > 0 && timeOf(first) - loudAt > 1000) found.push(timeOf(first))
    loudAt = timeOf(samples.findLastIndex(isLoud))
  }
  source.disconnect(meter)
  return found
}, [end, LISTEN_MS] as const)

async function mouthToEar(speaker: Page, listener: Page): Promise<number> {
  const [said, arrived] = await Promise.all([beginnings(speaker, 'mouth'), beginnings(listener, 'player')])
  const delays = arrived.flatMap((at) => said.filter((start) => at > start && at - start < 1500).map((start) => at - start))
  if (!delays.length) throw new Error('nothing was heard')
  return median(delays)
}
const bothWays = async (one: Page, other: Page): Promise<string> =>
  (await Promise.all([mouthToEar(one, other), mouthToEar(other, one)])).map((time) => time.toFixed(0)).join(' / ') + ' ms'

/** What the thread of the sound has counted so far. */
const figures = (page: Page): Promise<Record<string, number>> => page.evaluate(async () => {
  const held = window as unknown as Ends
  while (!held.thread) await new Promise((done) => setTimeout(done, 10))
  const { thread } = held
  return new Promise<Record<string, number>>((done) => {
    thread.addEventListener('message', ({ data }) => 'figures' in data && done(data.figures))
    thread.postMessage({ figures: true })
  })
})
/** How often the ear had nothing to play. */
const dry = async (page: Page): Promise<number> => (await figures(page)).under!

/** From the moment at which the caller hears of the answer. */
async function firstSound(caller: Page): Promise<number> {
  await caller.waitForEvent('console', (line) => line.text().includes('got ACCEPT'))
  const answered = performance.now()
  while (!((await figures(caller)).decoded! > 0)) await sleep(20)
  return performance.now() - answered
}

/** Processor seconds that a browser has used so far. */
async function spent(page: Page): Promise<number> {
  const session = await page.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  await session.detach()
  return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0)
}
async function share(page: Page, seconds: number): Promise<string> {
  const [before, began] = [await spent(page), performance.now()]
  await sleep(seconds * 1000)
  const used = (await spent(page)) - before
  return `${((used * 100_000) / (performance.now() - began)).toFixed(0)} %`
}

/** As somebody does who talks and writes. */
async function type(page: Page, until: number): Promise<void> {
  await page.click('#callMin')
  for (let words = 0; Date.now() < until; words++) {
    await page.locator('#text').pressSequentially('We talk, and I type ', { delay: 60 })
    if (words % 8 === 7) await page.press('#text', 'Enter')
  }
}

/** Ten minutes of frames over a stream: whatever is late holds up what follows. Gives how often the ear hears a gap. */
function gaps(lateShare: number, lateMs: number): number {
  const FRAME = 40
  const minutes = 10
  let under = 0
  const ring = new PlayoutRing(RATE, (report) => void ('under' in report && (under = report.under)), () => 0.5)
  let played = 0
  const samples = (length: number): Float32Array => new Float32Array(length).fill(0.2)
  const jitter = new JitterBuffer(() => ring.message(samples((FRAME * RATE) / 1000)), (_seq, length) => ring.message({ comfort: (length * RATE) / 1000 }), { adaptive: true })
  let arrived = 0
  let chance = 1
  for (let seq = 0; seq < (minutes * 60_000) / FRAME; seq++) {
    chance = (chance * 48_271) % 2_147_483_647
    arrived = Math.max(arrived, seq * FRAME + (chance / 2_147_483_647 < lateShare ? lateMs : 0))
    for (const out = new Float32Array(128); (played * 1000) / RATE < arrived; played += out.length) ring.render(out, played)
    const { target } = jitter
    jitter.push(seq, new Uint8Array(1), arrived, FRAME)
    if (!seq || target !== jitter.target) {
      const frame = (FRAME * RATE) / 1000
      ring.message({ cfg: { target: jitter.target * frame, frame, cap: Math.max(0.24 * RATE, (jitter.target + 1) * frame) + frame } })
    }
  }
  return under / minutes
}

const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)
try {
  const pages = (await Promise.all(MELODIES.map((melody, at) => world.person(String(at), {
    stored: { zelna_calls: '1' },
    microphone: writeMelody(join(home, `${at}.wav`), [...melody, ...PAUSE]),
    // The runner adds this helper to functions, and the page does not have it.
    before: ['globalThis.__name = (named) => named', listenIn, keepEnds],
  })))).map(({ page }) => page)
  const [anna, bert] = pages as [Page, Page]
  await acquaint(anna, bert)
  const idle = await share(anna, 10)
  await anna.click('#chCall')
  const [wait] = await Promise.all([firstSound(anna), bert.click('#callAccept')])
  for (const page of pages) await page.locator('#callStatus', { hasText: /^\d\d:/ }).waitFor()
  const began = Date.now()
  await sleep(5000)
  const first = await bothWays(anna, bert)
  const busy = await share(anna, 10)
  const end = Math.max(Date.now() + 20_000, began + MINUTES * 60_000 - LISTEN_MS)
  const [before, dryBefore] = [Date.now(), await Promise.all(pages.map(dry))]
  const [, ...pitches] = await Promise.all([type(bert, end), ...pages.map((page) => heard(page, (end - before) / 1000))])
  const dryAfter = await Promise.all(pages.map(dry))
  const gapsHeard = dryAfter.map((count, at) => (((count - dryBefore[at]!) * 60_000) / (end - before)).toFixed(1))
  const last = await bothWays(anna, bert)
  const arrived = pitches.map((found, at) => onMelody(MELODIES[1 - at]!, found))

  const sum = Object.values(PRESCRIBED).reduce((a, b) => a + b)
  heading(`A call of ${MINUTES} min, there / back`)
  row('from the answer to the first sound', ms(wait))
  row('from mouth to ear', first, `${ms(sum)} are prescribed: ${Object.entries(PRESCRIBED).map(([name, part]) => `${name} ${part}`).join(', ')}`)
  row('the same at its end', last)
  row('of all that was heard, notes of the melody', arrived.map(({ share: part }) => (part * 100).toFixed(0)).join(' / ') + ' %', `${arrived.map(({ notes }) => notes.length).join(' and ')} of its 4 notes`)
  row('gaps a minute', gapsHeard.join(' / '), 'while one of them types')
  row('share of one processor', busy, `${idle} without a call`)
  row('gaps a minute, 5 % of the frames 150 ms late', gaps(0.05, 150).toFixed(1), `${gaps(0, 0).toFixed(1)} on an even line`)
} finally {
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
