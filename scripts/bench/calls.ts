/**
 * A call between two browsers: how long a sound takes from mouth to ear, and whether that stays so; what a call costs the
 * processor. `MINUTES=10 npm run bench calls` talks for that long.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../../src/base/time.ts'
import { JitterBuffer } from '../../src/calls/media/jitter.ts'
import { PlayoutRing } from '../../src/calls/media/ring.ts'
import { pcm16Wav } from '../../src/voice/playing/wav.ts'
import { acquaint } from '../../test/steps.ts'
import { openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { heading, ms, row } from './table.ts'

const MINUTES = Number(process.env.MINUTES) || 1
const RATE = 48_000
const LISTEN_MS = 12_000
/** A block of the microphone, a frame of the codec, and what waits for the even rhythm of the ear. */
const PRESCRIBED = { microphone: 20, frame: 40, 'waiting frames': 80 }

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))

/** A short soft burst every two seconds: nothing that a browser takes for noise. */
function clicks(): string {
  const path = join(home, 'clicks.wav')
  const samples = Float32Array.from({ length: 2 * RATE }, (_, at) => (at < 0.12 * RATE ? 0.7 * Math.sin((2 * Math.PI * 700 * at) / RATE) : 0))
  writeFileSync(path, new Uint8Array(pcm16Wav(samples, RATE)))
  return path
}

/** In the page, before it runs: keeps the microphone and the thread that plays. */
function listenIn(): void {
  const devices = navigator.mediaDevices
  const open = devices.getUserMedia.bind(devices)
  devices.getUserMedia = async (wanted) => {
    const mouth = await open(wanted)
    Object.assign(window, { mouth })
    return mouth
  }
  const Node = window.AudioWorkletNode
  window.AudioWorkletNode = class extends Node {
    constructor(context: BaseAudioContext, name: string, options?: AudioWorkletNodeOptions) {
      super(context, name, options)
      if (name === 'call-playout') Object.assign(window, { ear: this })
    }
  }
}

/** When bursts begin at this end, by the clock that both browsers share. */
const bursts = (page: Page, end: 'mouth' | 'ear'): Promise<number[]> => page.evaluate(async ([which, span]) => {
  const held = (window as never as Record<string, MediaStream | AudioNode>)[which]!
  const context = held instanceof AudioNode ? held.context : new AudioContext()
  const source = held instanceof AudioNode ? held : (context as AudioContext).createMediaStreamSource(held)
  const meter = new AnalyserNode(context, { fftSize: 2048 })
  source.connect(meter)
  const samples = new Float32Array(meter.fftSize)
  const found: number[] = []
  const until = performance.now() + span
  while (performance.now() < until) {
    await new Promise((done) => setTimeout(done, 5))
    const at = performance.timeOrigin + performance.now()
    meter.getFloatTimeDomainData(samples)
    const first = samples.findIndex((one) => Math.abs(one) > 0.05)
    const began = at - ((samples.length - first) * 1000) / context.sampleRate
    if (first > 0 && began - (found.at(-1) ?? 0) > 1000) found.push(began)
  }
  source.disconnect(meter)
  return found
}, [end, LISTEN_MS] as const)

async function mouthToEar(speaker: Page, listener: Page): Promise<number> {
  const [said, heard] = await Promise.all([bursts(speaker, 'mouth'), bursts(listener, 'ear')])
  const delays = heard.flatMap((at) => said.filter((start) => at > start && at - start < 1500).map((start) => at - start).slice(-1)).sort((a, b) => a - b)
  if (!delays.length) throw new Error('nothing was heard')
  return delays[delays.length >> 1]!
}

/** Processor seconds that a browser has used so far. */
async function spent(page: Page): Promise<number> {
  const session = await page.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  await session.detach()
  return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0)
}
async function share(page: Page, seconds: number): Promise<string> {
  const before = await spent(page)
  await sleep(seconds * 1000)
  return `${(((await spent(page)) - before) / seconds * 100).toFixed(0)} %`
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
  const stored = { zelna_calls: '1' }
  const [anna, bert] = (await Promise.all(['anna', 'bert'].map((name) => world.person(name, { stored, microphone: clicks() })))).map(({ page }) => page) as [Page, Page]
  for (const page of [anna, bert]) {
    // The runner adds this helper to functions, and the page does not have it.
    await page.addInitScript('globalThis.__name = (named) => named')
    await page.evaluate('globalThis.__name = (named) => named')
    await page.evaluate(listenIn)
  }
  await acquaint(anna, bert)
  const idle = await share(anna, 10)
  await anna.click('#chCall')
  await bert.click('#callAccept')
  for (const page of [anna, bert]) await page.locator('#callStatus', { hasText: /^\d\d:/ }).waitFor()
  await sleep(5000)
  const first = await mouthToEar(anna, bert)
  const busy = await share(anna, 10)
  await sleep(Math.max(0, MINUTES * 60_000 - 2 * LISTEN_MS - 15_000))
  const last = await mouthToEar(anna, bert)
  const sum = Object.values(PRESCRIBED).reduce((a, b) => a + b)
  heading(`A call of ${MINUTES} min`)
  row('from mouth to ear', ms(first), `${ms(sum)} are prescribed: ${Object.entries(PRESCRIBED).map(([name, part]) => `${name} ${part}`).join(', ')}`)
  row('the same at its end', ms(last))
  row('share of one processor', busy, `${idle} without a call`)
  row('gaps a minute, 5 % of the frames 150 ms late', gaps(0.05, 150).toFixed(1), `${gaps(0, 0).toFixed(1)} on an even line`)
} finally {
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
