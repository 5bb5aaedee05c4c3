import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { compressImage } from './compress.ts'
import { EOI, frame, jpeg, join, png, scan, segment, SOI, vp8x, webp, webpChunk } from './pictures.fixture.ts'

/** An engine that writes the same small photo, whatever was drawn. */
beforeEach(() => {
  const pen = { fillRect() {}, drawImage() {}, getImageData: () => ({ data: Uint8Array.of(123, 61, 201, 255) }) }
  vi.stubGlobal('OffscreenCanvas', class {
    getContext = () => pen
    convertToBlob = async ({ type }: { type: string }) => new Blob([(type === 'image/png' ? png() : jpeg()) as BlobPart], { type })
  })
})
afterEach(() => { vi.unstubAllGlobals() })

const exif = segment(0xe1, 'Exif\0\0GPS 52.5N')
const far = new Uint8Array(1 << 20)
test.each<[string, string, Uint8Array, number, boolean]>([
  ['a small whole photo is left as it is', 'jpeg', join(SOI, exif, frame(64, 48), scan(), EOI), 64, false],
  ['a large one is drawn smaller', 'jpeg', join(SOI, exif, frame(4000, 3000), scan(), EOI, far), 4000, true],
  ['a damaged one, which nobody can strip, keeps its place no more', 'jpeg', join(SOI, exif, 'odd', frame(64, 48), scan(), EOI), 64, true],
  ['a large picture that moves goes on moving', 'webp', webp(vp8x(2, 4000), webpChunk('ANIM', '\0'.repeat(6)), webpChunk('VP8 ', far)), 4000, false],
])('%s', async (_case, format, bytes, width, isDrawn) => {
  vi.stubGlobal('createImageBitmap', async () => ({ width, height: 48, close() {} }))
  const drawn = await compressImage(new Blob([bytes as BlobPart], { type: `image/${format}` }))
  expect(!!drawn).toBe(isDrawn)
  if (drawn) expect(drawn.bytes).toEqual(jpeg())
})
