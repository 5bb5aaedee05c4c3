/*
 * Rebuilds a PNG from its signature and the chunks on a list of permitted types, in their old
 * order and byte for byte. Strict mode also checks lengths and repeats, and gives up on the first
 * mismatch. IEND finishes the result, so whatever follows it is left behind.
 */
import { gConcat } from '../../base/bytes.ts'
import { _sigAt } from '../bytes.ts'
import { pngChunks } from './chunks.ts'
import type { StripOptions } from './strip.ts'

/** What a decoder needs. Each comes once and has a known length, or it could carry something else. */
const LENGTHS: Record<string, (length: number) => boolean> = {
  IHDR: (n) => n === 13, PLTE: (n) => n <= 768, IDAT: () => true, IEND: (n) => n === 0, tRNS: (n) => n <= 256,
  gAMA: (n) => n === 4, cHRM: (n) => n === 32, sRGB: (n) => n === 1, sBIT: (n) => n <= 4, bKGD: (n) => n <= 6, pHYs: (n) => n === 9,
}
const COLOR_LENGTHS: typeof LENGTHS = { iCCP: () => true, cICP: (n) => n === 4 }

export function stripPngMeta(b: Uint8Array, o: StripOptions): Uint8Array | undefined {
  const odd = o.strict ? undefined : b
  if (!_sigAt(b, 0, '\x89PNG\r\n\x1a\n')) return odd
  const parts = [b.subarray(0, 8)]
  const seen = new Set<string>()
  const kept = o.keepColor ? { ...LENGTHS, ...COLOR_LENGTHS } : LENGTHS
  for (const chunk of pngChunks(b)) {
    if (!chunk) return odd
    const { type, length } = chunk
    // A type off the list is dropped without failing the strict strip, animation chunks such as
    // acTL and fdAT among them.
    if (!Object.hasOwn(kept, type)) continue
    if (o.strict && (!kept[type]!(length) || (type !== 'IDAT' && seen.has(type)))) return undefined
    seen.add(type)
    parts.push(b.subarray(chunk.at, chunk.end))
    if (type === 'IEND') return gConcat(...parts)
  }
  // No IEND came: the lenient strip still returns the chunks it gathered.
  return o.strict ? undefined : gConcat(...parts)
}
