/**
 * Takes out of a picture what its camera and editor wrote into it: place, time, maker, thumbnails, comments, whatever hangs
 * behind its end. The pixels are copied, never decoded. Unless asked for, the orientation goes, too: whoever shows the picture
 * afterwards sees it as the sensor did.
 */
import { bytesEq } from '../../base/bytes.ts'
import { stripJpegMeta } from './jpeg.ts'
import { imgKind, isWalkable } from './kind.ts'
import { stripPngMeta } from './png.ts'
import { stripWebpMeta } from './webp.ts'

export interface StripOptions {
  /** Whatever is not fully understood gives nothing, and the caller sends nothing. */
  strict?: boolean
  /** Keeps the colour profile, for a decoder on this device. What leaves it goes without. */
  keepColor?: boolean
  /** Keeps how the camera was held, for a JPEG that nobody turns upright: whoever takes photos upright would send them lying. */
  keepHeld?: boolean
}

const WALKERS = { jpeg: stripJpegMeta, png: stripPngMeta, webp: stripWebpMeta }

/**
 * A new array with the clean file. A file that cannot be walked, or is none of JPEG, PNG and WebP, gives nothing when
 * `strict`, and else the very array that came in.
 */
export function stripImageMeta(bytes: Uint8Array, options: StripOptions & { strict: true }): Uint8Array | undefined
export function stripImageMeta(bytes: Uint8Array, options?: StripOptions & { strict?: false }): Uint8Array
export function stripImageMeta(bytes: Uint8Array, options: StripOptions = {}): Uint8Array | undefined {
  const kind = imgKind(bytes)
  try {
    if (isWalkable(kind)) return WALKERS[kind](bytes, options)
  } catch {
    // Too large to be joined anew: the same as a file that cannot be walked.
  }
  return options.strict ? undefined : bytes
}

/** Proves that nothing is left: the strict strip finds every byte in its place. */
export function isMetadataFree(bytes: Uint8Array): boolean {
  return bytesEq(stripImageMeta(bytes, { strict: true }), bytes)
}
