/** PNG and WebP are chains of chunks. Both walks end by themselves; a chunk longer than its file comes as `undefined`, and last. */
import { readU32le } from '../../base/bytes.ts'
import { _vs4cc, _vsU32 } from '../bytes.ts'
import type { ImageKind } from './kind.ts'

export interface Chunk {
  type: string
  /** The first byte of its header. */
  at: number
  data: number
  length: number
  /** Behind its checksum or pad byte. */
  end: number
}

export function* pngChunks(b: Uint8Array): Generator<Chunk | undefined, void> {
  for (let at = 8; at + 12 <= b.length;) {
    const length = _vsU32(b, at)
    const end = at + 12 + length
    if (length > 0x7fffffff || end > b.length) return yield undefined
    yield { type: _vs4cc(b, at + 4), at, data: at + 8, length, end }
    at = end
  }
}

export function* webpChunks(b: Uint8Array): Generator<Chunk | undefined, void> {
  const riffEnd = Math.min(b.length, 8 + readU32le(b, 4))
  for (let at = 12; at + 8 <= riffEnd;) {
    const length = readU32le(b, at + 4)
    const data = at + 8
    if (data + length > riffEnd) return yield undefined
    const end = Math.min(data + length + (length & 1), riffEnd)
    yield { type: _vs4cc(b, at), at, data, length, end }
    at = end
  }
}

/** The first answer that the visitor gives; nothing when the chain breaks or ends before. */
export function peChunks<T>(
  b: Uint8Array, kind: ImageKind, visit: (type: string, data: number, length: number) => T | undefined,
): T | undefined {
  const chunks = kind === 'png' ? pngChunks(b) : kind === 'webp' ? webpChunks(b) : []
  for (const chunk of chunks) {
    const answer = chunk && visit(chunk.type, chunk.data, chunk.length)
    if (answer !== undefined) return answer
  }
  return undefined
}
