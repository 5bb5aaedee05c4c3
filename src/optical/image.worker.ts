/** Reads one picture beside the page, so that a large photo never holds it up. Started for each picture, and ended with it. */
import { qrDrawCanvas, QR_DECODE_MAX } from './pixels.ts'
import { searchStill, type Found, type Want } from './read.ts'

export interface ImageRequest {
  bmp: ImageBitmap
  want: Want
}
/** `ok` false: the search did not run. */
export type ImageAnswer = { ok: false } | { ok: true; found: Found | null }

const make = (width: number, height: number): OffscreenCanvas => new OffscreenCanvas(width, height)

async function answer({ bmp, want }: ImageRequest): Promise<ImageAnswer> {
  try {
    const picture = qrDrawCanvas(make, bmp, bmp.width, bmp.height, QR_DECODE_MAX)
    return picture ? { ok: true, found: (await searchStill(picture, want, make)) ?? null } : { ok: false }
  } catch {
    return { ok: false }
  }
}

addEventListener('message', ({ data }: MessageEvent<ImageRequest>) => {
  void answer(data).then((found) => postMessage(found))
})
