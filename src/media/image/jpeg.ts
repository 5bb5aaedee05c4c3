import { enc, gConcat, NOTHING } from '../../base/bytes.ts'
import { _sigAt, _vsU16 } from '../bytes.ts'
import { EXIF_PREFIX, peTiffOrient, UPRIGHT } from './orientation.ts'
import type { StripOptions } from './strip.ts'

const SOI = 0xd8, EOI = 0xd9, SOS = 0xda, COM = 0xfe

const isRestart = (marker: number): boolean => marker >= 0xd0 && marker <= 0xd7
const isApp = (marker: number): boolean => marker >= 0xe0 && marker <= 0xef
/** Frame headers with the Huffman and arithmetic tables among them, and DQT to EXP. */
const isTable = (marker: number): boolean =>
  (marker >= 0xc0 && marker <= 0xcf && marker !== 0xc8) || (marker >= 0xdb && marker <= 0xdf)

/** Segments up to the first scan, then its data, in which markers hide between compressed bytes. */
export function stripJpegMeta(b: Uint8Array, o: StripOptions): Uint8Array | undefined {
  const odd = o.strict ? undefined : b
  if (b.length < 4 || b[0] !== 0xff || b[1] !== SOI) return odd
  const parts = [b.subarray(0, 2)]
  for (let at = 2; at + 4 <= b.length;) {
    if (b[at] !== 0xff) return odd
    while (b[at + 1] === 0xff) at++
    const marker = b[at + 1]!
    if (!(marker >= 0xc0) || marker === 0xc8 || marker === SOI || marker === EOI || isRestart(marker)) return odd
    const end = segmentEnd(b, at)
    if (end === undefined) return odd
    if (marker === SOS) {
      const scans = stripScans(b, end)
      if (scans) return gConcat(...parts, b.subarray(at, end), ...scans)
      // The picture itself is broken. What stood before it is clean at least.
      return o.strict ? undefined : gConcat(...parts, b.subarray(at))
    }
    const kept = keptSegment(b.subarray(at, end), marker, o)
    if (!kept) return odd
    parts.push(kept)
    at = end
  }
  return odd
}

function segmentEnd(b: Uint8Array, at: number): number | undefined {
  const length = _vsU16(b, at + 2)
  return length >= 2 && at + 2 + length <= b.length ? at + 2 + length : undefined
}

/** What stays of one header segment, `NOTHING` when it goes, and `undefined` for a form that the strict strip refuses. */
function keptSegment(segment: Uint8Array, marker: number, o: StripOptions): Uint8Array | undefined {
  const length = segment.length - 2
  if (marker === 0xe0 && _sigAt(segment, 4, 'JFIF\0')) {
    return length >= 16 ? jfifWithoutThumbnail(segment) : o.strict ? undefined : segment
  }
  if (marker === 0xe2 && length >= 14 && _sigAt(segment, 4, 'ICC_PROFILE\0')) return o.keepColor ? segment : NOTHING
  if (marker === 0xe1 && o.keepHeld && _sigAt(segment, 4, EXIF_PREFIX)) return heldLike(peTiffOrient(segment.subarray(10)))
  // Says how the colours are coded; without it some pictures turn green.
  if (marker === 0xee && _sigAt(segment, 4, 'Adobe')) return o.strict && length !== 14 ? undefined : segment
  return isApp(marker) || marker === COM ? NOTHING : segment
}

/** A segment with one entry; none for a camera that was held upright. */
const heldLike = (orient: number): Uint8Array => (orient === UPRIGHT ? NOTHING
  : gConcat(Uint8Array.of(0xff, 0xe1, 0, 34), enc(`${EXIF_PREFIX}MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01`), Uint8Array.of(0, orient, 0, 0, 0, 0, 0, 0)))

function jfifWithoutThumbnail(segment: Uint8Array): Uint8Array {
  const kept = segment.slice(0, 18)
  kept.set([0, 16], 2)
  kept.set([0, 0], 16)
  return kept
}

/** The compressed data up to the first end mark, without the comments and application segments in it. */
function stripScans(b: Uint8Array, start: number): Uint8Array[] | undefined {
  const parts: Uint8Array[] = []
  let copied = start
  for (let at = b.indexOf(0xff, start); at >= 0 && at + 1 < b.length; at = b.indexOf(0xff, at)) {
    const marker = b[at + 1]!
    if (marker === 0xff) at++
    else if (marker === 0 || isRestart(marker)) at += 2
    else if (marker === EOI) return [...parts, b.subarray(copied, at + 2)]
    else {
      const end = segmentEnd(b, at)
      if (end === undefined) return undefined
      if (isApp(marker) || marker === COM) {
        parts.push(b.subarray(copied, at))
        copied = end
      } else if (marker !== SOS && !isTable(marker)) return undefined
      at = end
    }
  }
  return undefined
}
