/** Reads a video in passing: a window moves along with the headers, and nothing is ever loaded whole. */
import { NOTHING } from '../../base/bytes.ts'
import { _vsU32 } from '../bytes.ts'
import { _vsFail } from './refusal.ts'

export type Source = Uint8Array | Blob

export interface ByteReader {
  size: number
  /** Up to `n` bytes from `o`, for the headers that a walk goes by. */
  at: (o: number, n: number) => Promise<Uint8Array>
  /** The same for contents; the window stays where it is. */
  get: (o: number, n: number) => Promise<Uint8Array>
}

export const _VS_WIN = 1 << 20

export function _vsReader(src: Source): ByteReader {
  if (src instanceof Uint8Array) {
    const view = async (o: number, n: number): Promise<Uint8Array> => src.subarray(o, o + n)
    return { size: src.length, at: view, get: view }
  }
  let window: Uint8Array = NOTHING
  let start = 0
  const { size } = src
  const read = async (o: number, n: number): Promise<Uint8Array> => new Uint8Array(await src.slice(o, Math.min(size, o + n)).arrayBuffer())
  const held = (o: number, n: number): Uint8Array | undefined =>
    (o >= start && o + n <= start + window.length ? window.subarray(o - start, o - start + n) : undefined)
  return {
    size,
    async at(o, n) {
      const hit = held(o, n)
      if (hit || n > _VS_WIN) return hit ?? read(o, n)
      window = await read(o, _VS_WIN)
      start = o
      return window.subarray(0, n)
    },
    get: async (o, n) => held(o, n) ?? read(o, n),
  }
}

/** Whether every byte of a stretch is zero, read a piece at a time. A stretch that ends too early is not. */
export async function isZeroRange(rd: ByteReader, from: number, to: number): Promise<boolean> {
  for (let o = from; o < to;) {
    const piece = await rd.get(o, Math.min(to - o, _VS_WIN))
    if (!piece.length || piece.some((byte) => byte !== 0)) return false
    o += piece.length
  }
  return true
}

/** Whole numbers stay exact below 2^53 only. */
export function _vsU64(b: Uint8Array, i: number): number {
  const high = _vsU32(b, i)
  if (high > 0x1fffff) _vsFail('size-overflow')
  return high * 2 ** 32 + _vsU32(b, i + 4)
}
