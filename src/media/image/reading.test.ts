/*
 * Checks the readers that judge a picture by its bytes: size, kind, orientation, movement, fitness
 * as an avatar and whether it may be shown unasked. The inputs are built in memory from the
 * fixture helpers, so each row of a table differs from a valid picture in a known place. Several
 * rows come in pairs on either side of a limit. Only the last test goes through fetch, with blob
 * addresses.
 */
import { describe, expect, test } from 'vitest'
import { u16be, u32le } from '../../base/bytes.ts'
import { imgAnimated } from './animation.ts'
import { avSniff } from './avatar.ts'
import { isShowable } from './decode.ts'
import { decodeDimsOk, imgDimsFromHeader } from './dimensions.ts'
import { imgKind } from './kind.ts'
import { imgOrientation } from './orientation.ts'
import {
  EOI, frame, header, jfif, jpeg, join, latin1, png, pngChunk, scan, segment, SOI, tiff, u32, vp8x, webp, webpChunk,
} from './pictures.fixture.ts'

/**
 * The size reader gives up below 26 bytes, and some of these headers alone are shorter. The zeros
 * lift them over that without adding a size.
 */
const padded = (...parts: (string | Uint8Array)[]): Uint8Array => join(...parts, '\0'.repeat(40))
/**
 * The stated size of a box includes its own 8 bytes of size and type.
 */
const box = (type: string, ...content: (string | Uint8Array)[]): Uint8Array => {
  const inside = join(...content)
  return join(u32(8 + inside.length), type, inside)
}
/**
 * The four zeros are version and flags, which the reader skips before width and height.
 */
const tile = (width: number, height: number) => box('ispe', '\0\0\0\0', u32(width), u32(height))

// Most rows aim at a special case. The second GIF has a canvas of 8 by 8 and a first frame of 800
// by 600, which wins. The BMP height of -480 reads as 480, the 0 in the ICO stands for 256, and
// VP8L stores each side less one, so 1023 and 767 give 1024 and 768. In the HEIF the largest of
// three tiles counts, neither the first nor the last.
test.each([
  ['png', png(header(30000, 30000)), 30000, 30000],
  ['gif', padded('GIF89a', '\x20\x03\x58\x02'), 800, 600],
  ['gif', padded('GIF89a\x08\0\x08\0\x80\0\0', 'colors', '\x21\xf9\x04\0\0\0\0\0', '\x2c\0\0\0\0\x20\x03\x58\x02'), 800, 600],
  ['bmp', padded('BM', '\0'.repeat(12), u32le(40), u32le(640), u32le(-480)), 640, 480],
  ['ico', padded('\0\0\x01\0\x01\0', '\0\x20'), 256, 32],
  ['heif', join(box('ftyp', 'heic\0\0\0\0'), box('meta', '\0\0\0\0', box('hdlr', 'x'), box('iprp', box('ipco', tile(512, 512), tile(4032, 3024), tile(512, 512))))), 4032, 3024],
  ['webp', padded(webp(vp8x(0, 5000, 4000))), 5000, 4000],
  ['webp', padded(webp(webpChunk('VP8L', join('\x2f', u32le(1023 | (767 << 14)))))), 1024, 768],
  ['jpeg', join(SOI, segment(0xe1, 'x'.repeat(65_000)), segment(0xe1, 'x'.repeat(65_000)), frame(4000, 3000), scan(), EOI), 4000, 3000],
])('reads the size of a picture from its header: %s', (kind, bytes, w, h) => {
  expect(imgKind(bytes)).toBe(kind)
  expect(imgDimsFromHeader(bytes)).toEqual({ w, h })
})

// The limit is 40 million pixels: 8000 by 6000 is 48 million and fails, 6000 by 6000 is 36 million
// and passes. A header without a readable size passes, too, since the decision is then left to the
// decoder.
test.each([
  ['48 megapixels', png(header(8000, 6000)), false],
  ['no width', png(header(0, 6000)), false],
  ['36 megapixels', png(header(6000, 6000)), true],
  ['no size to read', latin1('II*\0 and whatever a TIFF may hold'), true],
])('refuses a picture that would fill the memory, before any decoder sees it: %s', (_case, bytes, ok) => {
  expect(decodeDimsOk(bytes)).toBe(ok)
})

describe('how the camera was held', () => {
  // A second Exif segment says 3 in every JPEG here. A result of 3 would mean that the reader went
  // on after the first one, so the unusable rows must give 1.
  const held = (exif: Uint8Array) => join(SOI, segment(0xe1, join('Exif\0\0', exif)), segment(0xe1, join('Exif\0\0', tiff(3))), frame(64, 48), scan(), EOI)

  // The bad rows each break one condition: 9 lies above the range of 1 to 8, type 2 is no number,
  // offset 4 points into the 8 header bytes, and 0xfffffff0 points far behind the end.
  test.each([
    ['JPEG', held(tiff(6)), 6],
    ['PNG', png(header(1, 1), pngChunk('eXIf', tiff(8)), pngChunk('IDAT', 'x')), 8],
    ['PNG, told too late', png(header(1, 1), pngChunk('IDAT', 'x'), pngChunk('eXIf', tiff(8))), 1],
    ['WebP', webp(vp8x(8), webpChunk('EXIF', tiff(5))), 5],
    ['WebP with the prefix of JPEG', webp(vp8x(8), webpChunk('EXIF', join('Exif\0\0', tiff(5)))), 5],
    ['no such orientation', held(tiff(9)), 1],
    ['told as text', held(tiff(6, { type: 2 })), 1],
    ['a directory inside the header', held(tiff(6, { offset: 4 })), 1],
    ['a directory outside the file', held(tiff(6, { offset: 0xfffffff0 })), 1],
  ])('%s', (_case, bytes, orientation) => expect(imgOrientation(bytes, imgKind(bytes))).toBe(orientation))
})

describe('whether it moves', () => {
  // A packed byte of 0 means no colour table, so the blocks start right after these 13 bytes.
  const gif = (...blocks: string[]) => latin1(`GIF89a\x01\0\x01\0\0\0\0${blocks.join('')}`)
  // A descriptor of ten bytes, the code size, one sub-block of two bytes and the closing zero.
  const picture = `\x2c${'\0'.repeat(9)}\x02\x02ab\0`
  const loop = '\x21\xff\x0bNETSCAPE2.0\x03\x01\0\0\0'

  // A GIF with a stray byte counts as moving, while one that merely lacks its end does not. For a
  // PNG, acTL counts only ahead of the first IDAT.
  test.each([
    ['one picture', gif(picture, '\x3b'), false],
    ['one picture that repeats', gif(loop, picture, '\x3b'), true],
    ['two pictures', gif(picture, picture, '\x3b'), true],
    ['a stray byte', gif('\0', picture, '\x3b'), true],
    ['no end', gif(picture), false],
    ['PNG', png(header(1, 1), pngChunk('acTL', '12345678'), pngChunk('IDAT', 'x')), true],
    ['PNG that says so too late', png(header(1, 1), pngChunk('IDAT', 'x'), pngChunk('acTL', '12345678')), false],
    ['WebP by its header', webp(vp8x(2)), true],
    ['WebP by its frames', webp(webpChunk('ANMF', 'x')), true],
    ['WebP', webp(webpChunk('VP8 ', 'x')), false],
    ['AVIF sequence', latin1('\0\0\0\x18ftypavis'), true],
  ])('%s', (_case, bytes, moves) => expect(imgAnimated(bytes, imgKind(bytes))).toBe(moves))
})

// Sides of 32 and 1024 pass, 31 and 1025 do not. A fill byte is legal in a JPEG and still refused
// here, as is a second frame header: a reader that resolves either differently could see another
// picture.
test.each([
  ['a JPEG', jpeg(), 'image/jpeg'],
  ['a PNG', padded(png(header(32, 1024), pngChunk('IDAT', 'x'.repeat(20)))), 'image/png'],
  ['a WebP', padded(webp(vp8x(0, 512, 512), webpChunk('VP8 ', 'x'.repeat(20)))), 'image/webp'],
  ['too small', padded(png(header(31, 512), pngChunk('IDAT', 'x'))), undefined],
  ['too large', padded(png(header(512, 1025), pngChunk('IDAT', 'x'))), undefined],
  ['too few bytes', jpeg().subarray(0, 63), undefined],
  ['too many bytes', join(jpeg(), '\0'.repeat(153_600)), undefined],
  ['an animated PNG', padded(png(header(64, 64), pngChunk('acTL', '12345678'), pngChunk('IDAT', 'x'))), undefined],
  ['an animated WebP', padded(webp(vp8x(0, 512, 512), webpChunk('ANIM', '123456'))), undefined],
  ['a fill byte before a marker', join(SOI, '\xff', jfif(), segment(0xdb, '\0'.repeat(65)), frame(64, 48), scan(), EOI), undefined],
  ['two frames', join(SOI, segment(0xdb, '\0'.repeat(65)), frame(64, 48), frame(64, 48), scan(), EOI), undefined],
  ['a frame that only a lenient reader finds', join(SOI, segment(0xdb, '\0'.repeat(65)), '\0', frame(64, 48), scan(), EOI), undefined],
  ['a GIF', padded('GIF89a', u16be(64), u16be(64), '\0'.repeat(40)), undefined],
])('takes as somebody’s picture only what it fully understands: %s', (_case, bytes, mime) => expect(avSniff(bytes)).toBe(mime))

test('a picture that would hold up the page is not shown unasked, wherever it states its size', async () => {
  const address = (bytes: Uint8Array) => URL.createObjectURL(new Blob([bytes as BlobPart]))
  // Nine segments of 65,004 bytes put the frame header 585,036 bytes further back: beyond the 64
  // KiB that decoding looks at, within the 4 MiB that isShowable reads.
  const behind = Array.from({ length: 9 }, () => segment(0xe1, 'x'.repeat(65_000)))
  const pictures = [png(header(16000, 16000)), join(SOI, ...behind, frame(16000, 16000), scan(), EOI), png(header(4000, 3000))]
  // A failed fetch would answer true, so the two false results also show that the bytes were
  // really read.
  expect(await Promise.all(pictures.map((bytes) => isShowable(address(bytes))))).toEqual([false, false, true])
})
