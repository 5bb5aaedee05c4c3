/** The blur that stands for a video until its picture is there: a few bytes of one frame, which travel with the message. */
import { rgbaToThumbHash } from 'thumbhash'
import { b64dec, b64enc } from '../../base/base64.ts'

/** Between the shortest and the longest that a frame of at most 100 by 100 pixels gives. */
export const VID_TH_RE = /^[A-Za-z0-9_-]{20,40}$/

export function vidThEncode(w: number, h: number, rgba: Uint8ClampedArray): Uint8Array | undefined {
  try {
    return rgbaToThumbHash(w, h, rgba)
  } catch {
    return undefined
  }
}

export const vidThB64 = (bytes: Uint8Array): string =>
  b64enc(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')

export function vidThBytes(text: unknown): Uint8Array | null {
  if (typeof text !== 'string' || !VID_TH_RE.test(text)) return null
  try {
    return b64dec(text.replaceAll('-', '+').replaceAll('_', '/').padEnd(Math.ceil(text.length / 4) * 4, '='))
  } catch {
    return null
  }
}
