/** The blur that stands for a video until its picture is there: a few bytes of one frame, which travel with the message. */
import { rgbaToThumbHash, thumbHashToDataURL } from 'thumbhash'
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

/** The blur as an address of its own. Nothing when the bytes are not as many as their head asks for. */
export function vidThImage(text: unknown): string | null {
  const bytes = vidThBytes(text)
  return bytes && bytes.length === lengthOf(bytes) ? thumbHashToDataURL(bytes) : null
}

/** Two waves of colour, one of light and perhaps one of transparency, four bits for each of their terms. */
function lengthOf([, , bits = 0, low = 0, high = 0]: Uint8Array): number {
  const isClear = bits >> 7
  const isWide = high >> 7
  const long = isClear ? 5 : 7
  const short = Math.max(3, low & 7)
  const terms = termsOf(isWide ? long : short, isWide ? short : long) + 2 * termsOf(3, 3) + (isClear ? termsOf(5, 5) : 0)
  return (isClear ? 6 : 5) + Math.ceil(terms / 2)
}

function termsOf(nx: number, ny: number): number {
  let count = 0
  for (let y = 0; y < ny; y++) for (let x = y ? 0 : 1; x * ny < nx * (ny - y); x++) count++
  return count
}
