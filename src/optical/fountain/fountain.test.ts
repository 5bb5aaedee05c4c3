/*
 * Runs the Encoder's frames into a Decoder and compares what comes out with the payload that went
 * in. Payloads are computed from their length and named by the first 8 bytes of their SHA-256, so
 * a run repeats exactly. The first tests fix the byte layout and the block draws, on which both
 * ends must agree. The others cover complete, gappy and repeated reading, then frames that a
 * reader must refuse.
 */
import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { Decoder } from './decoder.ts'
import { indicesFor, mulberry32, robustSolitonCdf } from './draw.ts'
import { Encoder } from './encoder.ts'
import { crc16, MAX_PAYLOAD, writeFrame } from './frame.ts'

/**
 * The shifted term keeps blocks apart. Without it the bytes would repeat every 256, and blocks 32
 * apart, 19200 bytes, would be equal, so mixing them up would go unnoticed.
 */
const payload = (length: number): Uint8Array => Uint8Array.from({ length }, (_, at) => (at * 31 + (at >> 8)) & 0xff)
/** A byte at a time, a large array would take the test its second. */
const same = (a: Uint8Array | undefined, b: Uint8Array): boolean => !!a && Buffer.compare(a, b) === 0
const hashOf = (bytes: Uint8Array): Uint8Array => createHash('sha256').update(bytes).digest().subarray(0, 8)
const streamOf = (bytes: Uint8Array): Encoder => new Encoder(bytes, hashOf(bytes))

describe('a stream of frames', () => {
  it('has its fields where other devices look for them', () => {
    const frame = new Encoder(payload(601), Uint8Array.of(1, 2, 3, 4, 5, 6, 7, 8)).frame(1)
    // In order: four marker bytes, the total 601 as 2 * 256 + 89, the hash, the block size 600 as
    // 2 * 256 + 88, and the frame number. The checksum fills bytes 22 and 23, and the data starts
    // at 24.
    expect([...frame.subarray(0, 22)]).toEqual([0x5a, 0x4f, 0x58, 0x31, 0, 0, 2, 89, 1, 2, 3, 4, 5, 6, 7, 8, 2, 88, 0, 0, 0, 1])
    // The second block: the last byte, then nothing.
    expect([...new Set(frame.subarray(25)), frame[24], frame.length]).toEqual([0, payload(601)[600], 624])
    expect(crc16(enc('123456789'))).toBe(0x29b1)
    // The checksum covers the header and the data but not its own two bytes.
    expect((frame[22]! << 8) | frame[23]!).toBe(crc16(Uint8Array.of(...frame.subarray(0, 22), ...frame.subarray(24))))
  })

  it('draws the same blocks on every device', () => {
    const draw = mulberry32(1)
    // The generator's published numbers for this seed.
    expect([draw(), draw(), draw()].map((value) => Math.floor(value * 2 ** 32))).toEqual([2693262067, 11749833, 2265367787])
    // Finds the spike in the distribution. Other weights fall as d grows, so from 3 on only the
    // spike can be more than double its neighbour. For K = 100, R is about 5.3 and the spike sits
    // at floor(100 / 5.3) = 18. For K = 9 it would fall at 10, beyond K, so there is none.
    const jump = (K: number): number => {
      const cdf = robustSolitonCdf(K)
      const weight = (d: number): number => cdf[d]! - cdf[d - 1]!
      return [...cdf.keys()].find((d) => d > 2 && weight(d) > 2 * weight(d - 1)) ?? 0
    }
    expect([2, 9, 10, 100, 1000].map(jump)).toEqual([0, 0, 10, 18, 41])
    expect([...robustSolitonCdf(1)]).toEqual([0, 1])
    // A draw of the highest degree rarely hits all blocks by itself.
    const cdf = Float64Array.from({ length: 13 }, (_, d) => (d < 12 ? 0 : 1))
    // After 8 * 12 + 16 = 112 tries, any blocks still lacking are filled in from 0 upwards, so the
    // set always has its full size.
    expect([...indicesFor(99, 12, cdf)].sort((a, b) => a - b)).toEqual([...Array(12).keys()])
  })

  // An empty payload still takes one block, and 601 bytes spill into a second.
  it.each([[0, 1], [1, 1], [600, 1], [601, 2], [60_000, 100]])('of %i bytes is whole after its first %i frames', (length, K) => {
    const bytes = payload(length)
    const stream = streamOf(bytes)
    const reader = new Decoder()
    const answers = Array.from({ length: K }, (_, i) => reader.push(stream.frame(i)))
    expect([stream.K, answers.indexOf(true), [...reader.hash!], same(reader.assemble(), bytes)]).toEqual([K, K - 1, [...hashOf(bytes)], true])
  })

  it('reads on over any gap, backwards and twice', () => {
    const bytes = payload(205_000)
    const stream = streamOf(bytes)
    const reader = new Decoder()
    let frame = 5000
    // Each frame is offered twice. At multiples of 7 the step is 4, so three of every seven frames
    // are missed.
    while (!reader.push(stream.frame(frame)) && frame > 0) {
      reader.push(stream.frame(frame))
      frame -= frame % 7 ? 1 : 4
    }
    expect(same(reader.assemble(), bytes)).toBe(true)
    // With 342 blocks this ends above frame 3632, so none of the single-block frames below 342
    // were needed.
    expect(5000 - frame).toBeLessThan(4 * stream.K)
  })
})

describe('a reader', () => {
  it('takes nothing that is damaged or of another stream', () => {
    const stream = streamOf(payload(3000))
    const reader = new Decoder()
    reader.push(stream.frame(0))
    const other = payload(3000).reverse()
    const bent = (at: number): Uint8Array => stream.frame(1).map((byte, place) => (place === at ? byte ^ 4 : byte))
    for (const frame of [undefined, enc('ZOX1'), stream.frame(1).subarray(1), bent(5), bent(22), bent(600), streamOf(other).frame(1), streamOf(payload(2999)).frame(1)]) {
      expect(reader.push(frame)).toBe(false)
    }
    // push also answers false for a good frame that does not complete the payload, so only the
    // progress shows that nothing was taken: one block of five, from frame 0.
    expect(reader.progress()).toBe(1 / 5)
  })

  it('is not made to take memory by what a picture announces', () => {
    const frame = (total: number, length: number): Uint8Array => writeFrame({ total, hash: new Uint8Array(8), seed: 0, shard: new Uint8Array(length) })
    // These frames carry valid checksums, so the announced size alone must turn them away, before
    // the reader sets up tables for that many blocks. The last one sits exactly on the limit and
    // is accepted.
    const taken = [frame(0xffffffff, 1), frame(0xffffffff, 600), frame(MAX_PAYLOAD + 1, 600), frame(MAX_PAYLOAD, 600)].map((hostile) => {
      const reader = new Decoder()
      reader.push(hostile)
      return reader.ready
    })
    expect(taken).toEqual([false, false, false, true])
  })
})
