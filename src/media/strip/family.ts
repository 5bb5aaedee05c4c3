import { _sigAt, _vs4cc } from '../bytes.ts'
import { _VS_FIRST } from './boxes.ts'

export type ContainerFamily = 'ebml' | 'isobmff'

/** By the first bytes. */
export function vidSniff(h: Uint8Array): ContainerFamily | undefined {
  if (h.length < 12) return undefined
  if (_sigAt(h, 0, '\x1a\x45\xdf\xa3')) return 'ebml'
  return _VS_FIRST.has(_vs4cc(h, 4)) ? 'isobmff' : undefined
}
