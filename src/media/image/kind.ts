/** What a picture is, by its first bytes: neither a name nor a declared type is asked. */
import { _sigAt, _vs4cc } from '../bytes.ts'

export type ImageKind = 'jpeg' | 'png' | 'webp' | 'gif' | 'bmp' | 'ico' | 'heif' | 'tiff' | 'other'

const HEIF_BRANDS = new Set(['heic', 'heix', 'hevc', 'hevx', 'mif1', 'msf1', 'avif', 'avis'])

export function imgKind(b: Uint8Array): ImageKind {
  if (b.length < 12) return 'other'
  if (b[0] === 0xff && b[1] === 0xd8) return 'jpeg'
  if (_sigAt(b, 0, '\x89PNG')) return 'png'
  if (_sigAt(b, 0, 'RIFF') && _sigAt(b, 8, 'WEBP')) return 'webp'
  if (_sigAt(b, 0, 'GIF8')) return 'gif'
  if (_sigAt(b, 0, 'BM')) return 'bmp'
  if (_sigAt(b, 0, '\0\0\x01\0')) return 'ico'
  if (_sigAt(b, 4, 'ftyp') && HEIF_BRANDS.has(_vs4cc(b, 8))) return 'heif'
  if (_sigAt(b, 0, 'II*\0') || _sigAt(b, 0, 'MM\0*')) return 'tiff'
  return 'other'
}

/** The three that can be cleaned without decoding them. */
export const isWalkable = (kind: ImageKind): kind is 'jpeg' | 'png' | 'webp' => kind === 'jpeg' || kind === 'png' || kind === 'webp'
