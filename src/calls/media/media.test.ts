import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { describe, expect, test } from 'vitest'
import { startOpus } from '../../base/opus.ts'
import { blocker, zcHz } from './blocks.ts'
import { FRAME_TYPE_MEDIA, MEDIA_SR, mediaProfile, mediaSlot, mediaSlotWide, wireLen } from './constants.ts'
import { Hearing } from './hearing.ts'
import { JitterBuffer } from './jitter.ts'
import type { RingMessage } from './ring.ts'
import { opusPacketMs, TxSlot } from './slot.ts'
import { StepDown, txLadder, txNextLevel } from './step.ts'

test.each([
  [12_000, 20_000, 34, 54, 79], [12_000, 40_000, 64, 84, 154], [12_000, 60_000, 94, 114, 229],
  [16_000, 20_000, 44, 64, 104], [16_000, 40_000, 84, 104, 204], [16_000, 60_000, 124, 144, 252],
  [20_000, 20_000, 54, 74, 129], [20_000, 40_000, 104, 124, 252], [20_000, 60_000, 154, 174, 252],
])('frames of %i bit/s and %i µs have the sizes that peers expect', (br, fd, slot, wire, wide) => {
  expect([mediaSlot(br, fd), wireLen(mediaSlot(br, fd)), mediaSlotWide(br, fd)]).toEqual([slot, wire, wide])
})

test('a profile that a peer could not play becomes the usual one', () => {
  expect(mediaProfile({ br: 24_000, fd: 30_000, fec: 'yes' })).toEqual({ br: 16_000, fd: 40_000, fec: false, step: false })
})

describe('the size of a frame', () => {
  test('stays while an encoder keeps its promise, and grows once for one that does not', () => {
    const steady = new TxSlot(16_000, 40_000, true)
    const uneven = new TxSlot(16_000, 40_000, true)
    const sizes = Array.from({ length: 26 }, (_, i) => [steady.fit(80, 0), uneven.fit(i === 3 ? 79 : 80, 0)])
    expect(sizes.map(([a]) => a)).toEqual(Array(26).fill(84))
    expect(sizes.map(([, b]) => b)).toEqual([...Array(24).fill(84), 204, 204])
    expect(new TxSlot(16_000, 40_000, false).slot).toBe(204)
    expect([steady.fit(90, 0), steady.fit(84, 0)]).toEqual([0, 84])
  })

  test('shrinks only with the first packet of the new encoder', () => {
    const slot = new TxSlot(16_000, 40_000, true)
    slot.retarget(12_000, 40_000, 1)
    expect([slot.fit(80, 0), slot.fit(60, 1), slot.fit(80, 1)]).toEqual([84, 64, 0])
    slot.retarget(12_000, 60_000, 2)
    expect(slot.slot).toBe(94)
  })
})

test.each([
  [[0xf8], 20], [[0x5b, 2], 120], [[0x5b, 3], 0], [[0x03], 0], [[], 0], [[0x08], 20], [[0x10], 40], [[0x68], 20], [[0x80], 2.5],
])('a packet that begins with %j sounds for %d ms', (packet, ms) => expect(opusPacketMs(Uint8Array.from(packet))).toBe(ms))

describe('fewer bits for a bad line', () => {
  test('are asked for after three dry spells, and taken back after a quiet minute', () => {
    const step = new StepDown()
    step.start(0)
    step.underrun(3000, 40, 40)
    for (const t of [6000, 7000, 8000]) step.underrun(t, 40, 40)
    step.underrun(8100, 20, 40)
    expect(step.tick(8200, 0)).toBe(1)
    step.underrun(9000, 40, 40)
    expect([step.tick(9100, 0), step.tick(19_500, 0), step.tick(68_900, 1), step.tick(69_100, 1)]).toEqual([1, 1, 1, 0])
  })

  test('come one level at a time', () => {
    expect(txLadder(16_000, 40_000)).toEqual([{ br: 16_000, fd: 40_000 }, { br: 12_000, fd: 40_000 }, { br: 12_000, fd: 60_000 }])
    expect([txNextLevel(0, 3, 2, 12_000), txNextLevel(1, 3, 2, 9000), txNextLevel(2, 3, 0, 15_000)]).toEqual([1, 1, 1])
  })
})

describe('frames that arrive out of order', () => {
  function buffer(options = {}) {
    const played: string[] = []
    const jitter = new JitterBuffer((_packet, seq) => played.push(`${seq}`), (seq) => played.push(`(${seq})`), options)
    return { jitter, played, push: (...seqs: number[]) => { for (const seq of seqs) jitter.push(seq, Uint8Array.of(1)) } }
  }

  test('are played in order, and a gap is given up when enough waits behind it', () => {
    const { jitter, played, push } = buffer()
    push(7, 9, 10)
    expect(played).toEqual(['7'])
    push(11, 12, 13)
    expect(played).toEqual(['7'])
    push(14)
    expect(played).toEqual(['7', '(8)', '9', '10', '11', '12', '13', '14'])
    push(8, 14)
    expect(jitter.dropped).toBe(2)
  })

  test('are rebuilt at once from the next one where it carries them', () => {
    const { jitter, played, push } = buffer()
    jitter.onHoleFec = (seq) => played.push(`+${seq}`)
    push(6, 7, 9)
    expect(played).toEqual(['6', '7', '+8', '9'])
  })

  test('wait longer on an uneven line', () => {
    const even = buffer({ adaptive: true }).jitter
    const uneven = buffer({ adaptive: true }).jitter
    for (let i = 0; i < 100; i++) {
      even.push(i, null, i * 40)
      uneven.push(i, null, i * 240)
    }
    expect([even.target, even.max, uneven.target, uneven.max]).toEqual([2, 5, 5, 11])
  })

  test('cannot hold up the page by a counter from nowhere', () => {
    const { jitter, played, push } = buffer()
    push(0, 1, 2)
    push(...Array.from({ length: 6 }, (_, i) => 2 ** 52 + i))
    expect(played.slice(-6)).toEqual(Array.from({ length: 6 }, (_, i) => `${2 ** 52 + i}`))
    expect(jitter.head).toBe(2 ** 52 + 6)
  })
})

test('a microphone of any rate gives whole blocks, without losing or repeating a sample', () => {
  const tone = Float32Array.from({ length: 44_100 }, (_, i) => Math.sin((2 * Math.PI * 441 * i) / 44_100))
  const blocks: Float32Array[] = []
  const cut = blocker(44_100, (block) => blocks.push(block))
  for (let at = 0; at < tone.length; at += 128) cut(tone.subarray(at, at + 128))
  expect(blocks.map(({ length }) => length)).toEqual(Array(50).fill(960))
  const all = Float32Array.from(blocks.flatMap((block) => [...block]))
  expect(Math.abs(zcHz(all) - 441)).toBeLessThanOrEqual(1)
})

test('a lost frame is concealed by what was heard before and after it, and no soft noise stands in the gap', async () => {
  const file = createRequire(import.meta.url).resolve('@evan/opus/wasm/opus.wasm')
  const opus = await startOpus(new WebAssembly.Module(readFileSync(file)))
  const encoder = opus.encoder(16_000, 5)
  const frame = 1920
  const packets = Array.from({ length: 20 }, (_, n) =>
    encoder.encode(Int16Array.from({ length: frame }, (_one, at) => 9000 * Math.sin((2 * Math.PI * 220 * (n * frame + at)) / MEDIA_SR))))
  const posted: RingMessage[] = []
  const hearing = new Hearing({ postMessage: (message: RingMessage) => posted.push(message) } as unknown as MessagePort)
  hearing.conceals(opus.decoder())
  packets.forEach((packet, seq) => seq === 10 || hearing.take(FRAME_TYPE_MEDIA, packet, seq, 0))
  const heard = posted.filter((one) => one instanceof Float32Array)
  const loud = (samples: Float32Array): number => Math.sqrt(samples.reduce((sum, one) => sum + one * one, 0) / samples.length)
  expect([heard.length, posted.some((one) => 'comfort' in one)]).toEqual([20, false])
  expect(heard[10]).toHaveLength(frame)
  expect(loud(heard[10]!) / loud(heard[9]!)).toBeGreaterThan(0.5)
})
