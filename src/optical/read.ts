/** Finding and reading a code in pixels. Raises nothing: what cannot be read is no code. */
import { decodeQR as decode } from 'qr/decode.js'
import {
  CROP_PART, CROP_UP, pixelsOf, qrCenterCrop, qrDrawCanvas, qrRotate, qrStretch, QR_LIVE_MAX, type Canvas, type MakeCanvas,
  type Pixels, type Source,
} from './pixels.ts'

/** A picture that somebody chose is worth more than the sixtieth of a second that a camera's frame gets. */
const PATIENT = { effort: 24, timeLimit: 120 }

/** Dark on light and light on dark. An empty text is no code. */
export function decodeQR(pixels: Pixels, options = {}): string | undefined {
  try {
    return decode(pixels, options) || undefined
  } catch {
    return undefined
  }
}

/** What the code carries, byte for byte: read as a text, some of it would be lost. */
export function decodeQRBinary(pixels: Pixels, options = {}): Uint8Array | undefined {
  try {
    const text = decode(pixels, { ...options, textDecoder: (bytes) => Array.from(bytes, (byte) => String.fromCharCode(byte)).join('') })
    return text ? Uint8Array.from(text, (character) => character.charCodeAt(0)) : undefined
  } catch {
    return undefined
  }
}

/** What is wanted of a still picture. */
export type Want = 'text' | 'bin'
export type Found = string | Uint8Array

/**
 * A still picture, already bounded to `QR_DECODE_MAX`: whole and cut to its middle, as it is and stretched, turned four
 * times. `pause` comes before every heavy step.
 */
export async function searchStill(
  picture: Canvas, want: Want, make: MakeCanvas, pause: () => Promise<void> | void = () => {},
): Promise<Found | undefined> {
  const read = want === 'bin' ? decodeQRBinary : decodeQR
  for (let quarters = 0; quarters < 4; quarters++) {
    await pause()
    const turned = quarters ? qrRotate(make, picture, picture.width, picture.height, quarters) : picture
    if (!turned) continue
    for (const view of [() => turned, () => qrCenterCrop(make, turned, turned.width, turned.height, CROP_UP)]) {
      const pixels = pixelsOf(view())
      if (!pixels) continue
      for (const prepared of [() => pixels, () => qrStretch(pixels)]) {
        await pause()
        const found = read(prepared(), PATIENT)
        if (found !== undefined) return found
      }
    }
  }
  return undefined
}

/** One frame of a camera that looks for an address, some twelve times a second. */
export function qrDecodeMulti(make: MakeCanvas, source: Source, width: number, height: number): string | undefined {
  if (!width || !height) return undefined
  const whole = pixelsOf(qrDrawCanvas(make, source, width, height, QR_LIVE_MAX))
  const found = whole && (decodeQR(whole) ?? decodeQR(qrStretch(whole)))
  if (found) return found
  const up = Math.min(CROP_UP, Math.max(1, 720 / (Math.min(width, height) * CROP_PART)))
  const middle = pixelsOf(qrCenterCrop(make, source, width, height, up))
  return middle && decodeQR(middle)
}
