/** The pictures that people show of themselves. Nothing that their sender says counts, and two readers must agree on the size. */
import { readU32le } from '../../base/bytes.ts'
import { _sigAt, _vsU16, _vsU32 } from '../bytes.ts'
import { imgDimsFromHeader, type Dims } from './dimensions.ts'

export type AvatarMime = (typeof AV_MIMES)[number]
export const AV_MIMES = ['image/webp', 'image/jpeg', 'image/png'] as const
export const AV_MAX = 153_600
const AV_MIN = 64
const MIN_SIDE = 32, MAX_SIDE = 1024

/** The type, when the bytes alone prove a still picture of a fitting size. */
export function avSniff(bytes: Uint8Array): AvatarMime | undefined {
  if (bytes.length < AV_MIN || bytes.length > AV_MAX) return undefined
  const mime = mimeOf(bytes)
  if (!mime || (mime === 'image/png' && avPngAnimated(bytes)) || (mime === 'image/webp' && avWebpAnimated(bytes))) return undefined
  const dims = imgDimsFromHeader(bytes)
  if (!dims || !isFitting(dims)) return undefined
  if (mime === 'image/jpeg') {
    const strict = avJpegStrict(bytes)
    if (strict?.w !== dims.w || strict.h !== dims.h) return undefined
  }
  return mime
}

/** As `avSniff`, and it can be decoded. */
export async function avCheckImage(bytes: Uint8Array): Promise<AvatarMime | undefined> {
  const mime = avSniff(bytes)
  if (!mime) return undefined
  try {
    const picture = await createImageBitmap(new Blob([bytes as BlobPart], { type: mime }))
    const { width: w, height: h } = picture
    picture.close()
    return isFitting({ w, h }) ? mime : undefined
  } catch {
    return undefined
  }
}

function mimeOf(bytes: Uint8Array): AvatarMime | undefined {
  if (_sigAt(bytes, 0, '\xff\xd8\xff')) return 'image/jpeg'
  if (_sigAt(bytes, 0, '\x89PNG\r\n\x1a\n')) return 'image/png'
  return _sigAt(bytes, 0, 'RIFF') && _sigAt(bytes, 8, 'WEBP') ? 'image/webp' : undefined
}

const isFitting = ({ w, h }: Dims): boolean => [w, h].every((side) => side >= MIN_SIDE && side <= MAX_SIDE)

function avPngAnimated(b: Uint8Array): boolean {
  for (let at = 8; at + 8 <= b.length; at += 12 + _vsU32(b, at)) {
    if (_sigAt(b, at + 4, 'acTL')) return true
    if (_sigAt(b, at + 4, 'IDAT') || _sigAt(b, at + 4, 'IEND')) return false
  }
  return false
}

function avWebpAnimated(b: Uint8Array): boolean {
  if (_sigAt(b, 12, 'VP8X') && b[20]! & 2) return true
  // To the end of the file, not of what it states as its length.
  for (let at = 12; at + 8 <= b.length;) {
    if (_sigAt(b, at, 'ANIM') || _sigAt(b, at, 'ANMF')) return true
    const length = readU32le(b, at + 4)
    at += 8 + length + (length & 1)
  }
  return false
}

/** The size from a file without a single oddity: no fill bytes, one frame, every segment inside. */
function avJpegStrict(b: Uint8Array): Dims | undefined {
  let found: Dims | undefined
  for (let at = 2; at + 4 <= b.length;) {
    const marker = b[at + 1]!
    if (b[at] !== 0xff || marker === 0xff || marker === 0 || marker === 0xd8 || marker === 0xd9) return undefined
    if ((marker >= 0xd0 && marker <= 0xd7) || marker === 1) {
      at += 2
      continue
    }
    const length = _vsU16(b, at + 2)
    if (length < 2 || at + 2 + length > b.length) return undefined
    if (marker === 0xda) return found
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
      if (found || length < 8) return undefined
      found = { w: _vsU16(b, at + 7), h: _vsU16(b, at + 5) }
    }
    at += 2 + length
  }
  return undefined
}
