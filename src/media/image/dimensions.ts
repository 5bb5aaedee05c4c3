/** The size that a picture's header states, so that an absurd one is refused before any decoder allocates for it. */
import { readU32le } from '../../base/bytes.ts'
import { _sigAt, _vs4cc, _vsU16, _vsU32, u16le } from '../bytes.ts'
import { colorTable, skipSubBlocks } from './gif.ts'

export interface Dims {
  w: number
  h: number
}

/** Megapixels that a picture may have. */
export const MAX_DECODE_MP = 40
const BOX_WINDOW = 1 << 20

export function imgDimsFromHeader(b: Uint8Array): Dims | undefined {
  if (b.length < 26) return undefined
  if (_sigAt(b, 0, '\x89PNG')) return { w: _vsU32(b, 16), h: _vsU32(b, 20) }
  if (_sigAt(b, 0, 'GIF')) return gifDims(b)
  if (_sigAt(b, 0, 'BM')) {
    // A negative height means that the rows run from the top.
    return u16le(b, 14) === 12 ? { w: u16le(b, 18), h: u16le(b, 20) } : { w: readU32le(b, 18) | 0, h: Math.abs(readU32le(b, 22) | 0) }
  }
  if (_sigAt(b, 0, '\0\0\x01\0')) return { w: b[6]! || 256, h: b[7]! || 256 }
  if (_sigAt(b, 4, 'ftyp')) return largestTile(b, 0, Math.min(b.length, BOX_WINDOW), ['meta', 'iprp', 'ipco'])
  if (_sigAt(b, 0, 'RIFF') && _sigAt(b, 8, 'WEBP')) return webpDims(b)
  return b[0] === 0xff && b[1] === 0xd8 ? jpegDims(b) : undefined
}

/** Also of a picture whose header states nothing: its decoder has the next word. */
export function decodeDimsOk(b: Uint8Array): boolean {
  const dims = imgDimsFromHeader(b)
  return !dims || (dims.w > 0 && dims.h > 0 && dims.w * dims.h <= MAX_DECODE_MP * 1e6)
}

/** Decoders grow a canvas that the first frame does not fit on. */
function gifDims(b: Uint8Array): Dims {
  const canvas = { w: u16le(b, 6), h: u16le(b, 8) }
  let at = 13 + colorTable(b[10]!)
  while (b[at] === 0x21) at = skipSubBlocks(b, at + 2)
  if (b[at] !== 0x2c || at + 9 > b.length) return canvas
  return { w: Math.max(canvas.w, u16le(b, at + 5)), h: Math.max(canvas.h, u16le(b, at + 7)) }
}

function webpDims(b: Uint8Array): Dims | undefined {
  const type = _vs4cc(b, 12)
  if (type === 'VP8X') return { w: 1 + (readU32le(b, 24) & 0xffffff), h: 1 + (readU32le(b, 27) & 0xffffff) }
  if (type === 'VP8 ') return { w: u16le(b, 26) & 0x3fff, h: u16le(b, 28) & 0x3fff }
  if (type !== 'VP8L' || b[20] !== 0x2f) return undefined
  const packed = readU32le(b, 21)
  return { w: 1 + (packed & 0x3fff), h: 1 + ((packed >>> 14) & 0x3fff) }
}

function jpegDims(b: Uint8Array): Dims | undefined {
  for (let at = 2; at + 9 < b.length;) {
    const marker = b[at + 1]!
    if (b[at] !== 0xff || marker === 0xff) at++
    else if (marker === 0xda) return undefined
    else if ((marker >= 0xd0 && marker <= 0xd9) || marker === 1) at += 2
    else if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) return { w: _vsU16(b, at + 7), h: _vsU16(b, at + 5) }
    else {
      const length = _vsU16(b, at + 2)
      if (length < 2) return undefined
      at += 2 + length
    }
  }
  return undefined
}

/** HEIF and AVIF: the picture is often a grid, and each tile states a size of its own. */
function largestTile(b: Uint8Array, from: number, to: number, road: readonly string[]): Dims | undefined {
  let largest: Dims | undefined
  for (let at = from; at + 8 <= to;) {
    const short = _vsU32(b, at)
    const header = short === 1 ? 16 : 8
    const size = short === 1 ? _vsU32(b, at + 8) * 2 ** 32 + _vsU32(b, at + 12) : short || to - at
    if (size < header || at + size > to) break
    const type = _vs4cc(b, at + 4)
    let found: Dims | undefined
    if (type === road[0]) found = largestTile(b, at + header + (type === 'meta' ? 4 : 0), at + size, road.slice(1))
    else if (!road.length && type === 'ispe' && size >= header + 12) found = { w: _vsU32(b, at + header + 4), h: _vsU32(b, at + header + 8) }
    if (found && (!largest || found.w * found.h > largest.w * largest.h)) largest = found
    at += size
  }
  return largest
}
