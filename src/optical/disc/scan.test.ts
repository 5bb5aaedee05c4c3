/*
 * Encodes one signed payload once, draws its frames on simulated screens, and reads them back from
 * simulated photographs. Such a picture goes through zcc1ScanFrame. A full read goes straight to
 * the Accumulator, a candidate goes by way of FrameVoters, and the collected shards are then
 * decoded, inflated and parsed. The frames and screens are shared by the tests and filled in
 * beforeAll, so nothing may use them while the tests are still being declared. The remaining tests
 * check the outer ring, the voting and the drawing on their own.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { photograph, screen, type Shot } from '../camera.fixture.ts'
import type { Pixels } from '../pixels.ts'
import { Accumulator } from './accumulator.ts'
import { collectRuns, renderZcc1Frame, zcc1Animate } from './draw.ts'
import { inflateRaw, zcc1Encode } from './encode.ts'
import { buildSyncRing, parseZccFrame, phaseForFrame } from './frame.ts'
import { decodeContactPayload } from './payload.ts'
import { binarizeRing, decodeR6, findTheta0, otsuThreshold, ringToBits } from './rings.ts'
import { zcc1ScanFrame } from './scan.ts'
import { rsDecode } from './shards.ts'
import { FrameVoters } from './voters.ts'

const contact = '29UTMFEEE7771MN7C6EQPBM6A25TBV3EE71BWPK5B7Z3V81ZH9W3XY1QN7NJV8GETEBY3UGB48ANQEAG573Q9AY054Z048EPK6A7M2R707JN18UU'
const relays = [{ url: 'wss://r1.example.org', key: 'ab'.repeat(32) }]
let code: Awaited<ReturnType<typeof zcc1Encode>>
let shown: Pixels[]
beforeAll(async () => {
  // The signature is a fixed pattern, so no real key is needed. The bytes wrap at 256: place 7
  // holds 7 * 37 = 259, stored as 3.
  code = await zcc1Encode({ contact, relays, signFn: async () => new Uint8Array(64).map((_, at) => at * 37), generation: 77 })
  shown = code.frames.map(({ bits, sync }, at) => {
    const disc = screen(4)
    renderZcc1Frame(disc.canvas, bits, sync, phaseForFrame(at))
    return disc.shown()
  })
})

describe('a disc that a camera looks at', () => {
  it.each<[string, Shot]>([
    ['straight', { width: 640 }],
    ['by a hand that trembles, in the evening', { width: 800, height: 600, turn: 140, tilt: 5, blur: 1, noise: 12, shade: 0.4, x: 0.05 }],
    ['from far to one side', { width: 800, height: 600, tilt: 30, turn: 20, away: 100 }],
    ['small on a dark table, aslant', { width: 1024, height: 768, fills: 0.6, tilt: 12, blur: 1, noise: 10 }],
    ['washed out by glare', { width: 1280, height: 720, glare: 0.55 }],
  ])('gives its contact: %s', async (_case, shot) => {
    const reader = new Accumulator()
    const voters = new FrameVoters()
    // Steps of 5 through 12 frames give 0, 5, 10, 3 and so on, meeting each frame once before any
    // repeats. The 24 looks thus show a frame at most twice, which is the least that FrameVoters
    // needs to return one.
    for (let look = 0; look < 24 && !reader.ready(); look++) {
      const seen = await zcc1ScanFrame(photograph(shown[(look * 5) % 12]!, { ...shot, seed: look + 1 }))
      if (seen && 'frame' in seen) reader.add(seen.frame)
      else if (seen?.candidate) reader.add(voters.vote(seen.candidate.frameId, seen.candidate.generation, seen.candidate.bits) ?? new Uint8Array())
    }
    // Decoding gives back all 408 data bytes, so what lies behind the compressed length must be
    // cut off before inflating.
    const blob = rsDecode(reader.getShards())!.subarray(0, reader.meta!.compressedLen)
    expect(decodeContactPayload(await inflateRaw(blob, true))).toMatchObject({ contact, relays })
  })

  it('is told from a picture without one', async () => {
    const blank = { data: new Uint8ClampedArray(4 * 640 * 480).fill(200), width: 640, height: 480 }
    expect(await zcc1ScanFrame(blank)).toBeNull()
  })
})

describe('the outer ring', () => {
  const ring = buildSyncRing(9, 0x1234)
  // Sector 0 of the ring lands at sector `by`. Adding 128 keeps the index from going negative:
  // with a turn of 37, place 0 reads sector 91.
  const turned = (bits: ArrayLike<number>, by: number): Uint8Array => Uint8Array.from({ length: 128 }, (_, at) => bits[(at - by + 128) % 128]!)

  it('says where the code begins and which frame this is', () => {
    const bits = turned(ring, 37)
    expect(findTheta0(bits)).toMatchObject({ shift: 37, score: 104 })
    // The ring was built for generation 0x1234 but yields 0x34: only the low byte can be read from
    // it.
    expect(decodeR6(bits, 37)).toEqual({ frameId: 9, generation: 0x34, ok: true })
  })

  // The pairs pin a limit from both sides: ten flipped sectors from 56 on still read, eleven do
  // not.
  it.each([[56, 10, true], [56, 11, false], [96, 3, true], [96, 4, false], [106, 7, true], [106, 8, false], [48, 1, false]])(
    'from sector %i bears %i wrong ones: %s', (from, wrong, ok) => {
      expect(decodeR6(ring.map((bit, at) => (at >= from && at < from + wrong ? 1 - bit : bit)), 0).ok).toBe(ok)
    },
  )

  it('is cut between its own dark and light', () => {
    const greys = Array.from({ length: 128 }, (_, at) => (at % 3 ? 214 : 9))
    // With two greys the cut lies halfway, (9 + 214) / 2 = 111.5, and the confidence is their
    // distance, 214 - 9 = 205.
    expect([otsuThreshold(greys).th, binarizeRing(greys).conf]).toEqual([111.5, 205])
    expect([...ringToBits([110, 127, 128, 139])]).toEqual([1, 1, 0, 0])
  })
})

it('voters agree on a frame that no single picture had, also when one was read a sector aside', () => {
  const { bits } = code.frames[4]!
  const wrong = (at: number): Uint8Array => bits.map((bit, place) => (place === at ? 1 - bit : bit))
  // Moves each ring of 128 by one sector within itself: place 128 takes its bit from 255, not from
  // 127 in the ring before.
  const aside = (read: Uint8Array): Uint8Array => read.map((_, at) => read[(at & ~127) + ((at + 127) & 127)]!)
  const voters = new FrameVoters()
  // One vote is never enough. After two, the places where they differ stand at a sum of 0, which
  // the majority reads as 0, so a wrong bit can remain.
  expect([voters.vote(4, 1, wrong(3)), voters.vote(4, 1, aside(wrong(400)))].map((frame) => frame && parseZccFrame(frame))).toEqual([null, null])
  // The third picture errs elsewhere again, so each wrong bit is now outvoted two to one.
  expect(voters.vote(4, 1, wrong(77))).toEqual(code.frames[4]!.frame)
  // Another generation clears the tallies, so even a faultless picture counts as a first vote.
  expect(voters.vote(4, 2, bits)).toBeNull()
})

it('the drawing joins equal neighbours, also across the end, and stops when told', () => {
  const bits = Uint8Array.from({ length: 128 }, (_, at) => Number(at < 2 || at === 127))
  expect(collectRuns(128, (at) => bits[at]!)).toEqual([{ from: 127, to: 1, len: 3, bit: 1 }, { from: 2, to: 126, len: 125, bit: 0 }])
  expect(collectRuns(128, () => 1)).toEqual([{ from: 0, to: 127, len: 128, bit: 1 }])

  // The fake clock must be in place before the animation starts, or its timers would run on the
  // real one.
  vi.useFakeTimers()
  const disc = screen(32)
  const stop = zcc1Animate(disc.canvas, code.frames)
  const looks = [disc.shown()]
  vi.advanceTimersByTime(120)
  looks.push(disc.shown())
  stop()
  vi.advanceTimersByTime(1000)
  expect([disc.shown()]).not.toEqual([looks[0]])
  expect(disc.shown()).toEqual(looks[1])
  vi.useRealTimers()
})
