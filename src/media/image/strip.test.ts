/*
 * Checks what stripping leaves of JPEG, PNG and WebP files, byte for byte, in strict and lenient
 * mode. Each test builds a file with extras and compares the result with one built without them.
 * Files that cannot be walked must give nothing when strict and come out unchanged when lenient.
 * The proof of cleanliness rests on the strict strip, so it is tested alongside.
 */
import { expect, test } from 'vitest'
import { EOI, frame, header, jfif, jpeg, join, latin1, png, pngChunk, scan, segment, SOI, vp8x, webp, webpChunk } from './pictures.fixture.ts'
import { isMetadataFree, stripImageMeta } from './strip.ts'

/**
 * Without the literal type, strict would widen to boolean and match neither overload of
 * stripImageMeta.
 */
const strict = { strict: true } as const
const tables = segment(0xdb, '\0'.repeat(65))
/**
 * There is no end mark in here, so that a test can add one or leave the scan cut off.
 */
const body = join(frame(64, 48), scan())

test('a photo loses all that its camera and editor wrote, and keeps every byte of the picture', () => {
  // The lone 0xff before the tables is a fill byte and goes as well. The segment between the scans
  // and the bytes behind the end mark test the walk through compressed data.
  const photo = join(
    SOI, jfif('RGB'), segment(0xe1, 'Exif\0\0GPS 52.5N'), segment(0xe1, 'http://ns.adobe.com/xap/1.0/\0<xmp>'), segment(0xe2, 'ICC_PROFILE\0\x01\x01icc'),
    segment(0xe2, 'MPF\0'), segment(0xed, 'Photoshop 3.0\0'), segment(0xee, 'Adobe\0\x64\0\0\0\0\x01'), segment(0xfe, 'a comment'), '\xff', tables,
    body, segment(0xe1, 'between scans'), segment(0xc4, '\0'.repeat(17)), scan(), EOI, 'gain map',
  )
  const clean = join(
    SOI, jfif(), segment(0xee, 'Adobe\0\x64\0\0\0\0\x01'), tables, body, segment(0xc4, '\0'.repeat(17)), scan(), EOI,
  )
  expect(stripImageMeta(photo)).toEqual(clean)
  expect(stripImageMeta(photo, strict)).toEqual(clean)
  expect([photo, clean].map(isMetadataFree)).toEqual([false, true])
  // The 4 are the marker and length bytes of the profile's segment.
  expect(stripImageMeta(photo, { keepColor: true }).length).toBe(clean.length + 'ICC_PROFILE\0\x01\x01icc'.length + 4)
})

// The row without a scan ends in two end marks, because the walk needs four bytes left to look at
// a marker at all.
test.each([
  ['an odd Adobe segment', join(SOI, segment(0xee, 'Adobe\0\x64\0\0\0\0\x01\x02\x03'), tables, body, EOI)],
  ['a JFIF header too short to hold its fields', join(SOI, segment(0xe0, 'JFIF\0\x01\x02\0'), tables, body, EOI)],
  ['a segment longer than the file', join(SOI, tables, '\xff\xe1\xff\xffExif\0\0')],
  ['no scan', join(SOI, tables, frame(64, 48), EOI, EOI)],
  ['a GIF', latin1('GIF89a and some more bytes')],
  ['HEIF', latin1('\0\0\0\x18ftypheic\0\0\0\0mif1heic')],
  ['next to nothing', latin1('\xff\xd8\xff')],
])('what cannot be walked goes nowhere when strict, and out unchanged when lenient: %s', (_case, bytes) => {
  expect(stripImageMeta(bytes, strict)).toBeUndefined()
  // Equal content is asked for, not the same array: the rows with an odd APP14 or JFIF segment are
  // joined anew.
  expect(stripImageMeta(bytes)).toEqual(bytes)
  expect(isMetadataFree(bytes)).toBe(false)
})

test('a photo cut off in its pixels still loses its header', () => {
  const cut = join(SOI, segment(0xe1, 'Exif\0\0'), tables, body)
  expect(stripImageMeta(cut, strict)).toBeUndefined()
  // From the scan header on, the lenient strip copies the rest as it stands.
  expect(stripImageMeta(cut)).toEqual(join(SOI, tables, body))
})

test('a PNG keeps what draws it, and ends at its end', () => {
  const ihdr = header(64, 48)
  const idat = pngChunk('IDAT', 'pixels')
  const end = pngChunk('IEND')
  const density = pngChunk('pHYs', '123456789')
  const full = png(ihdr, pngChunk('tEXt', 'Author\0me'), pngChunk('eXIf', 'MM'), density, pngChunk('acTL', '12345678'), idat, pngChunk('fdAT', 'x'), idat, end, latin1('more'))
  expect(stripImageMeta(full, strict)).toEqual(png(ihdr, density, idat, idat, end))

  // One pHYs is a byte too long, one gAMA comes twice. Only the strict strip minds.
  for (const odd of [png(ihdr, pngChunk('pHYs', '1234567890'), idat, end), png(ihdr, pngChunk('gAMA', '1234'), pngChunk('gAMA', '1234'), idat, end)]) {
    expect(stripImageMeta(odd, strict)).toBeUndefined()
    expect(stripImageMeta(odd)).toEqual(odd)
  }
  expect(stripImageMeta(png(ihdr, pngChunk('tEXt', 'me'), idat))).toEqual(png(ihdr, idat))
})

test('a WebP keeps picture and movement, and its header no longer promises what is gone', () => {
  // Three bytes of data need a pad byte, which has to survive the copy.
  const picture = webpChunk('VP8 ', 'odd')
  const full = join(webp(vp8x(0x2c), webpChunk('ICCP', 'icc'), picture, webpChunk('EXIF', 'place'), webpChunk('XMP ', 'x')), 'behind the end')
  // The flags 0x2c are profile 0x20, EXIF 0x08 and XMP 0x04. All three go here; with keepColor
  // 0x20 stays.
  expect(stripImageMeta(full, strict)).toEqual(webp(vp8x(0), picture))
  expect(stripImageMeta(full, { keepColor: true })).toEqual(webp(vp8x(0x20), webpChunk('ICCP', 'icc'), picture))

  const frameHeader = '\0'.repeat(16)
  const moving = webp(vp8x(0x02), webpChunk('ANIM', '123456'), webpChunk('ANMF', join(frameHeader, picture)))
  expect(isMetadataFree(moving)).toBe(true)
  const hiding = webp(vp8x(0x02), webpChunk('ANMF', join(frameHeader, picture, webpChunk('EXIF', 'place'))))
  // Chunks inside a frame are not taken out one by one: a foreign one makes the strict strip
  // refuse the whole file.
  expect(stripImageMeta(hiding, strict)).toBeUndefined()
  expect(stripImageMeta(hiding)).toEqual(hiding)
})

test('the own smallest pictures are clean', () => {
  expect([jpeg(), png(header(1, 1), pngChunk('IDAT', 'x'), pngChunk('IEND')), webp(webpChunk('VP8L', 'x'))].map(isMetadataFree)).toEqual([true, true, true])
})
