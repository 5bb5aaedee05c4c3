import { expect, test } from 'vitest'
import { EOI, frame, header, jfif, jpeg, join, png, pngChunk, scan, segment, SOI, vp8x, webp, webpChunk } from './image/pictures.fixture.ts'
import { isMetadataFree, stripImageMeta } from './image/strip.ts'
import { isVideoMetadataFree, stripVideoMeta } from './strip/strip.ts'
import { phoneVideo, webVideo } from './strip/videos.fixture.ts'

/** Chance that a failing run can repeat: give its number as SEED. ROUNDS makes it last: 10 are 10,000 files. */
const SEED = Number(process.env['SEED'] ?? Date.now() % 2 ** 31)
const ROUNDS = Number(process.env['ROUNDS'] ?? 1)

let state = SEED
function roll(below: number): number {
  state = (Math.imul(state, 1103515245) + 12345) >>> 0
  return Math.floor((state / 2 ** 32) * below)
}

const photos = [
  jpeg(), join(SOI, jfif(), segment(0xe1, 'Exif\0\0'), frame(64, 48), scan(), segment(0xfe, 'x'), scan(), EOI),
  png(header(64, 48), pngChunk('tEXt', 'me'), pngChunk('IDAT', 'pixels'), pngChunk('IEND')),
  webp(vp8x(0x0a), webpChunk('ANMF', join('\0'.repeat(16), webpChunk('VP8 ', 'x'))), webpChunk('EXIF', 'place')),
]
const videos = [phoneVideo(), webVideo()]

/** A few bytes turned, cut out or copied elsewhere: sizes and counts that lie are what walkers fall for. */
function damaged(original: Uint8Array): Uint8Array {
  let bytes: Uint8Array = original.slice()
  for (let times = 1 + roll(4); times > 0; times--) {
    const at = roll(bytes.length)
    const length = 1 + roll(16)
    const act = roll(5)
    if (act === 0) bytes[at] = roll(256)
    else if (act === 1) bytes[at]! ^= 1 << roll(8)
    else if (act === 2) bytes.fill([0, 1, 0x7f, 0xff][roll(4)]!, at, at + 4)
    else if (act === 3) bytes = join(bytes.subarray(0, at), bytes.subarray(at + length))
    else bytes.copyWithin(at, roll(bytes.length), bytes.length)
  }
  return bytes
}

test('a damaged file is refused or leaves clean, and never stops the client', { timeout: 20_000 * ROUNDS }, async () => {
  console.log(`SEED=${SEED}`)
  const seen = { clean: 0, refused: 0 }
  for (let i = 0; i < 1000 * ROUNDS; i++) {
    const isVideo = i % 2 === 0
    const bytes = damaged(isVideo ? videos[roll(videos.length)]! : photos[roll(photos.length)]!)
    const result = isVideo ? await stripVideoMeta(bytes) : { ok: true, out: stripImageMeta(bytes, { strict: true }) }
    // "internal" is a fault that nobody foresaw.
    if (!result.ok) expect(result).not.toMatchObject({ err: 'internal' })
    const out = 'out' in result ? result.out : undefined
    if (out && !(isVideo ? await isVideoMetadataFree(out) : isMetadataFree(out))) throw new Error(`file ${i} of SEED=${SEED} is not clean`)
    seen[out ? 'clean' : 'refused']++
  }
  // Both happen, or the damage is of no use.
  expect(Math.min(seen.clean, seen.refused)).toBeGreaterThan(50 * ROUNDS)
})
