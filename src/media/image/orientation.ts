/** How a camera was held, 1 to 8; 1 is upright, and whatever is missing or odd. */
import { NOTHING, readU32le } from '../../base/bytes.ts'
import { _sigAt, _vsU16, _vsU32, u16le } from '../bytes.ts'
import { peChunks } from './chunks.ts'
import type { ImageKind } from './kind.ts'

export const UPRIGHT = 1
export const EXIF_PREFIX = 'Exif\0\0'
/**
 * LONG is taken beside SHORT because peTiffOrient reads either width; a field of another type ends
 * the search as upright.
 */
const ORIENTATION = 0x0112, SHORT = 3, LONG = 4
const MAX_ENTRIES = 512

export function imgOrientation(b: Uint8Array, kind: ImageKind): number {
  const tiff = kind === 'jpeg' ? jpegExif(b) : peChunks(b, kind, (type, data, length) => {
    // In a PNG only an eXIf before the first IDAT counts. From there on the callback answers
    // NOTHING, not the undefined it gives for a chunk of no interest.
    if (kind === 'png' && (type === 'IDAT' || type === 'IEND')) return NOTHING
    if (type !== (kind === 'png' ? 'eXIf' : 'EXIF')) return undefined
    const body = b.subarray(data, data + length)
    // Offsets in a TIFF count from its own first byte, so a prefix left in front would shift every
    // one of them by six.
    return kind === 'webp' && _sigAt(body, 0, EXIF_PREFIX) ? body.subarray(EXIF_PREFIX.length) : body
  })
  return tiff ? peTiffOrient(tiff) : UPRIGHT
}

function jpegExif(b: Uint8Array): Uint8Array | undefined {
  for (let at = 2; at + 4 <= b.length;) {
    if (b[at] !== 0xff) return undefined
    const marker = b[at + 1]!
    if (marker === 0xff) {
      at++
      continue
    }
    if (!(marker >= 0xc0) || marker === 0xc8 || (marker >= 0xd0 && marker <= 0xda)) return undefined
    const length = _vsU16(b, at + 2)
    const end = at + 2 + length
    if (length < 2 || end > b.length) return undefined
    // The length counts its own two bytes: 2 and the prefix of 6 leave at least 2 of content at
    // 10. The first such segment decides, even if its content proves unusable.
    if (marker === 0xe1 && length >= 10 && _sigAt(b, at + 4, EXIF_PREFIX)) return b.subarray(at + 10, end)
    at = end
  }
  return undefined
}

/** Of the first directory alone: later ones describe thumbnails. */
export function peTiffOrient(t: Uint8Array): number {
  const isLittle = _sigAt(t, 0, 'II')
  const u16 = isLittle ? u16le : _vsU16
  const u32 = isLittle ? readU32le : _vsU32
  if (t.length < 14 || !(isLittle || _sigAt(t, 0, 'MM')) || u16(t, 2) !== 42) return UPRIGHT
  const directory = u32(t, 4)
  // The first 8 bytes are the TIFF header itself, so no directory can start there.
  if (directory < 8 || directory + 2 > t.length) return UPRIGHT
  const entries = Math.min(u16(t, directory), MAX_ENTRIES)
  for (let i = 0; i < entries; i++) {
    const entry = directory + 2 + 12 * i
    if (entry + 12 > t.length) break
    if (u16(t, entry) !== ORIENTATION) continue
    const type = u16(t, entry + 2)
    if (u32(t, entry + 4) !== 1 || (type !== SHORT && type !== LONG)) break
    // A SHORT fills only the first two of the four value bytes. Read as a LONG, a big-endian 6
    // would come out as 393216.
    const value = type === SHORT ? u16(t, entry + 8) : u32(t, entry + 8)
    return value >= 1 && value <= 8 ? value : UPRIGHT
  }
  return UPRIGHT
}
