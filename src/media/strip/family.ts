import { _sigAt, _vs4cc } from '../bytes.ts'

export type ContainerFamily = 'ebml' | 'isobmff'

/** What may open a file: old cameras begin with a preview, segments with their index. */
export const _VS_FIRST = new Set(['ftyp', 'moov', 'mdat', 'wide', 'free', 'skip', 'pnot', 'uuid', 'styp', 'sidx', 'moof'])
/** Still pictures and their sequences, which the picture strip owns. */
export const _VS_IMG_BRANDS = new Set([
  'heic', 'heix', 'heim', 'heis', 'hevc', 'hevx', 'hevm', 'hevs', 'mif1', 'mif2', 'msf1', 'avif', 'avis', 'avci', 'avcs', 'jpeg', 'jpgs',
  'crx ', 'vvic', 'vvis',
])

/** By the first bytes. */
export function vidSniff(h: Uint8Array): ContainerFamily | undefined {
  if (h.length < 12) return undefined
  if (_sigAt(h, 0, '\x1a\x45\xdf\xa3')) return 'ebml'
  return _VS_FIRST.has(_vs4cc(h, 4)) ? 'isobmff' : undefined
}
