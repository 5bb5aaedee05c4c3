import { expect, test, vi } from 'vitest'
import { isMetadataFree } from '../media/index.ts'
import { vp8x, webp, webpChunk } from '../media/image/pictures.fixture.ts'
import { channelPicture } from './pictures.ts'

test('a channel’s picture names no screen that it was made on', async () => {
  const pen = { drawImage() {}, fillRect() {}, getImageData: () => ({ data: Uint8Array.of(123, 61, 201, 255) }) }
  vi.stubGlobal('createImageBitmap', async () => ({ width: 300, height: 300, close() {} }))
  vi.stubGlobal('OffscreenCanvas', class {
    getContext = () => pen
    convertToBlob = async ({ type }: { type: string }) =>
      new Blob([webp(vp8x(0x20), webpChunk('ICCP', 'Anna’s screen'), webpChunk('VP8 ', 'picture')) as BlobPart], { type })
  })
  const made = await channelPicture(new Blob(['x'.repeat(99)], { type: 'image/png' }))
  expect([made!.mime, isMetadataFree(made!.bytes)]).toEqual(['image/webp', true])
})
