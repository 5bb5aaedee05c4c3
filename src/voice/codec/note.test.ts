/*
 * Records made-up sound with the real codec and reads it back, to hold `NoteWriter`, `readNote`
 * and the container together to their promises. It covers the exact length and likeness of the
 * sound, the heights of the wave, the limit on long files, and damaged or foreign ones. The tests
 * share one codec, started before the first of them.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { beforeAll, expect, test } from 'vitest'
import { gConcat } from '../../base/bytes.ts'
import { NoteWriter, readNote } from './note.ts'
import { OggWriter } from './ogg.ts'
import { OPUS_RATE, startOpus, type Opus } from '../../base/opus.ts'

let opus: Opus
beforeAll(async () => {
  const file = createRequire(import.meta.url).resolve('@evan/opus/wasm/opus.wasm')
  opus = await startOpus(new WebAssembly.Module(readFileSync(file)))
})

/** Loud, then soft. */
const spoken = (seconds: number): Float32Array => Float32Array.from({ length: seconds * OPUS_RATE }, (_, at) =>
  Math.sin((2 * Math.PI * 440 * at) / OPUS_RATE) * (at < (seconds * OPUS_RATE) / 2 ? 0.5 : 0.05))

/**
 * Feeds the sound in runs, as a recording does; the last run may be shorter.
 */
function record(sound: Float32Array, run = 1000) {
  const writer = new NoteWriter(opus)
  for (let at = 0; at < sound.length; at += run) writer.add(sound.subarray(at, at + run))
  return writer.finish()!
}

test('a recording comes back at its full length and as it was spoken', () => {
  const sound = spoken(2.013)
  const { bytes, wave } = record(sound)
  // At 48,000 bits a second, 2.013 seconds come to about 12,000 bytes.
  expect(bytes.length).toBeLessThan(20_000)
  const heard = readNote(opus, bytes, 62)
  expect(heard.length).toBe(sound.length)
  let [both, own, other] = [0, 0, 0]
  for (let at = 4800; at < sound.length; at++) {
    both += sound[at]! * heard[at]!
    own += sound[at]! ** 2
    other += heard[at]! ** 2
  }
  // Likeness regardless of loudness, where 1 is the same shape. Sound shifted in time would fall
  // short, so this also proves that the lead is cut off rightly.
  expect(both / Math.sqrt(own * other)).toBeGreaterThan(0.98)
  expect(wave).toHaveLength(40)
  expect(Math.max(...wave)).toBe(255)
  // Bar 30 of 40 lies in the soft half, at a tenth of the loudest: 255 × 0.1 ^ 0.7 is about 51.
  expect(wave[30]).toBeLessThan(100)
})

test('a small file that claims hours is left after the longest note', () => {
  const writer = new OggWriter(312, OPUS_RATE)
  // Packets without a byte, each counted as 5760 samples, so the file stays small while its claim
  // grows.
  for (let packet = 0; packet < 100_000; packet++) writer.add(new Uint8Array(0), 5760)
  expect(readNote(opus, writer.finish(100_000 * 5760), 62).length).toBe(62 * OPUS_RATE)
})

test('a file that is cut short plays as far as it goes, and anything else is refused', () => {
  const { bytes } = record(spoken(3))
  // The cut falls inside a page; the packets still whole in it are played.
  const heard = readNote(opus, bytes.slice(0, bytes.length >> 1), 62).length
  expect(heard).toBeGreaterThan(OPUS_RATE / 2)
  expect(heard).toBeLessThan(2.5 * OPUS_RATE)
  // Nothing at all, bytes that do not begin a page, and a true page head with only zeros where
  // `OpusHead` should stand.
  for (const junk of [new Uint8Array(0), new Uint8Array(5000).fill(79), gConcat(bytes.subarray(0, 28), new Uint8Array(40))]) {
    expect(() => readNote(opus, junk, 62)).toThrow()
  }
})
