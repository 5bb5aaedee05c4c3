/** A melody goes into one microphone, and its notes are looked for at the other side. */
import { writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { pcm16Wav } from '../src/voice/playing/wav.ts'

const RATE = 48_000

/** Short notes that swell and fade: a browser takes a steady tone for noise and removes it. */
export function writeMelody(path: string, notes: readonly number[]): string {
  const melody = Float32Array.from({ length: RATE * 0.4 * notes.length }, (_, at) => {
    const second = at / RATE
    const within = (second % 0.4) / 0.4
    return 0.5 * Math.sin(Math.PI * within) * Math.sin(2 * Math.PI * notes[Math.floor(second / 0.4)]! * second)
  })
  writeFileSync(path, new Uint8Array(pcm16Wav(melody, RATE)))
  return path
}

/** Before the page runs: keeps hold of whatever plays, to look at its spectrum. */
export function listenIn(): void {
  const real = HTMLMediaElement.prototype.play
  HTMLMediaElement.prototype.play = function (this: HTMLMediaElement) {
    // A call's sound that goes to the ear is heard at its source.
    if (!this.srcObject) Object.assign(window, { player: this })
    return real.call(this)
  }
  const Node = window.AudioWorkletNode
  window.AudioWorkletNode = class extends Node {
    constructor(context: BaseAudioContext, name: string, options?: AudioWorkletNodeOptions) {
      super(context, name, options)
      if (name === 'call-playout') Object.assign(window, { player: this })
    }
  }
}

/** The loudest pitches of the next seconds, as the listener hears them. */
export const heard = (page: Page, seconds: number): Promise<number[]> => page.evaluate(async (span) => {
  const { player } = window as unknown as { player: (HTMLAudioElement & { captureStream(): MediaStream }) | AudioNode }
  const isNode = player instanceof AudioNode
  while (!isNode && !(player.currentTime > 0.1)) await new Promise((done) => setTimeout(done, 20))
  const context = isNode ? player.context : new AudioContext()
  const source = isNode ? player : (context as AudioContext).createMediaStreamSource(player.captureStream())
  const ear = new AnalyserNode(context, { fftSize: 4096, smoothingTimeConstant: 0 })
  source.connect(ear)
  const loud = new Float32Array(ear.frequencyBinCount)
  const pitches: number[] = []
  const end = performance.now() + span * 1000
  while (performance.now() < end) {
    await new Promise((done) => setTimeout(done, 40))
    ear.getFloatFrequencyData(loud)
    const peak = loud.indexOf(Math.max(...loud))
    if (loud[peak]! > -60) pitches.push((peak * context.sampleRate) / ear.fftSize)
  }
  source.disconnect(ear)
  if (!isNode) await (context as AudioContext).close()
  return pitches
}, seconds)

/** How many of them are notes of the melody, and which were there. */
export function onMelody(melody: readonly number[], pitches: readonly number[]): { share: number; notes: number[] } {
  const found = pitches.flatMap((pitch) => melody.find((note) => Math.abs(pitch - note) < note * 0.035) ?? [])
  return { share: found.length / Math.max(1, pitches.length), notes: melody.filter((note) => found.includes(note)) }
}
