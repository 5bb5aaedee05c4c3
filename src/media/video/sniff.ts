/** What a player is told of a file: its first bytes decide, whatever its sender calls it. */
import { _sigAt, _vs4cc } from '../bytes.ts'
import { _VS_IMG_BRANDS, vidSniff } from '../strip/family.ts'

export const _vidBrand = (h: Uint8Array): string => (h.length >= 12 && _sigAt(h, 4, 'ftyp') ? _vs4cc(h, 8) : '')

export function _vidFind(h: Uint8Array, s: string, from = 0, to = h.length): number {
  const first = s.charCodeAt(0)
  for (let i = h.indexOf(first, from); i >= 0 && i + s.length <= to; i = h.indexOf(first, i + 1)) if (_sigAt(h, i, s)) return i
  return -1
}

/** Null for none that a player may see. */
export function vidSniffMime(h: Uint8Array): string | null {
  const family = vidSniff(h)
  if (family === 'ebml') return _vidFind(h, 'webm', 0, Math.min(64, h.length)) >= 0 ? 'video/webm' : 'video/x-matroska'
  const brand = _vidBrand(h)
  if (!family || _VS_IMG_BRANDS.has(brand)) return null
  return brand === 'qt  ' ? 'video/quicktime' : 'video/mp4'
}
