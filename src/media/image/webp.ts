/*
 * Rebuilds a WebP from the chunks that carry picture or animation, plus the colour profile on
 * request. Strict mode first checks each chunk's form, and looks inside animation frames. The
 * container's size and the flags of the extended header are then written to match what stayed.
 */
import { gConcat, readU32le, u32le } from '../../base/bytes.ts'
import { _sigAt, _vs4cc } from '../bytes.ts'
import { webpChunks, type Chunk } from './chunks.ts'
import type { StripOptions } from './strip.ts'

const KEPT = new Set(['VP8 ', 'VP8L', 'VP8X', 'ALPH', 'ANIM', 'ANMF'])
const HAS_ICC = 0x20, HAS_EXIF = 0x08, HAS_XMP = 0x04

export function stripWebpMeta(b: Uint8Array, o: StripOptions): Uint8Array | undefined {
  const odd = o.strict ? undefined : b
  if (b.length < 12 || !_sigAt(b, 0, 'RIFF') || !_sigAt(b, 8, 'WEBP')) return odd
  const parts: Uint8Array[] = []
  for (const chunk of webpChunks(b)) {
    if (!chunk || (o.strict && !isSound(b, chunk))) return odd
    if (KEPT.has(chunk.type) || (o.keepColor && chunk.type === 'ICCP')) parts.push(keptChunk(b, chunk, o))
  }
  const body = gConcat(...parts)
  // The RIFF size counts the four bytes of WEBP but not the eight before them.
  return gConcat(b.subarray(0, 4), u32le(4 + body.length), b.subarray(8, 12), body)
}

function isSound(b: Uint8Array, { type, data, length }: Chunk): boolean {
  if (type === 'VP8X') return length === 10
  if (type === 'ANIM') return length === 6
  return type !== 'ANMF' || _webpFrameOk(b, data, data + length)
}

function keptChunk(b: Uint8Array, { type, at, length, end }: Chunk, o: StripOptions): Uint8Array {
  // An empty VP8X has no flag byte to clear.
  if (type !== 'VP8X' || !length) return b.subarray(at, end)
  // A copy, since the flags change and the caller's array must not.
  const header = b.slice(at, end)
  header[8]! &= ~(HAS_EXIF | HAS_XMP | (o.keepColor ? 0 : HAS_ICC))
  return header
}

/** One frame of an animation holds chunks of its own, and they may be nothing but picture. */
function _webpFrameOk(b: Uint8Array, start: number, end: number): boolean {
  // A frame starts with 16 bytes of position, size and timing before its own chunks.
  let at = start + 16
  if (at > end) return false
  while (at + 8 <= end) {
    const length = readU32le(b, at + 4)
    if (!['ALPH', 'VP8 ', 'VP8L'].includes(_vs4cc(b, at)) || at + 8 + length > end) return false
    at += 8 + length + (length & 1)
  }
  // The last pad byte may lie outside the length that the frame states.
  return at === end || at === end + 1
}
