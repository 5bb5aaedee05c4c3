/** MP4 and QuickTime files are boxes in boxes. One that may not stay becomes free space of its own size, where it lies. */
import { _vs4cc, _vsU32 } from '../bytes.ts'
import { _VS_MAX_DEPTH, _vsNote, _vsWb, _vsZb, countNode, type Nodes, type Patches } from './plan.ts'
import { _vsU64 } from './reader.ts'
import { _vsFail } from './refusal.ts'

export interface BoxRef {
  t: string
  /** Its first byte in the loaded buffer, its size, and how much of that is header. */
  i: number
  sz: number
  hd: number
  /** The size is written in 64 bits. */
  lg: boolean
  /** Bytes behind the last box, which belong to none. */
  tail: boolean
}

export const _VS_PAD = new Set(['free', 'skip', 'wide'])
export const _VS_FREE = Uint8Array.of(0x66, 0x72, 0x65, 0x65)

/** The boxes that fill a stretch of a loaded buffer without a gap. */
export function _vsKids(nodes: Nodes, b: Uint8Array, i0: number, i1: number, depth: number): BoxRef[] {
  if (depth > _VS_MAX_DEPTH) _vsFail('too-deep')
  const boxes: BoxRef[] = []
  for (let i = i0; i < i1;) {
    const left = i1 - i
    const short = left < 8 ? 0 : _vsU32(b, i)
    // A size of 0 ends a list in QuickTime, and never means "to the end" in here.
    if (!short) return [...boxes, { t: '', i, sz: left, hd: 0, lg: false, tail: true }]
    const lg = short === 1
    if (lg && left < 16) _vsFail('bad-box')
    const sz = lg ? _vsU64(b, i + 8) : short
    const t = _vs4cc(b, i + 4)
    const hd = (lg ? 16 : 8) + (t === 'uuid' ? 16 : 0)
    if (sz < hd || sz > left) _vsFail('bad-box')
    countNode(nodes, 'too-many-boxes')
    boxes.push({ t, i, sz, hd, lg, tail: false })
    i += sz
  }
  return boxes
}

export function _vsKill(P: Patches, b: Uint8Array, A: number, k: BoxRef, label?: string): void {
  const header = k.lg ? 16 : 8
  const wasNamed = _vsWb(P, b, A, k.i + 4, _VS_FREE)
  const wasFilled = _vsZb(P, b, A, k.i + header, k.sz - header)
  if (label && (wasNamed || wasFilled)) _vsNote(P, label)
}

/** What a container does not name may not stay in it. */
export function _vsOther(P: Patches, b: Uint8Array, A: number, k: BoxRef, path: string): void {
  if (k.tail) {
    if (_vsZb(P, b, A, k.i, k.sz)) _vsNote(P, `${path}/<tail>`)
  } else if (_VS_PAD.has(k.t)) _vsZb(P, b, A, k.i + k.hd, k.sz - k.hd)
  else _vsKill(P, b, A, k, `${path}/${k.t}`)
}

export function _vsWhitelist(P: Patches, b: Uint8Array, A: number, k: BoxRef, keep: ReadonlySet<string>, path: string, depth: number): void {
  for (const kid of kidsOf(P.nodes, b, k, depth)) if (!keep.has(kid.t)) _vsOther(P, b, A, kid, path)
}

export const kidsOf = (nodes: Nodes, b: Uint8Array, k: BoxRef, depth: number, skipped = 0): BoxRef[] =>
  _vsKids(nodes, b, k.i + k.hd + skipped, k.i + k.sz, depth)

export const payloadOf = (k: BoxRef): number => k.sz - k.hd

/** When a movie, track or medium was made and changed. */
export function _vsTimes(P: Patches, b: Uint8Array, A: number, k: BoxRef): void {
  const start = k.i + k.hd
  const version = b[start]!
  const length = version === 0 ? 8 : 16
  if (payloadOf(k) < 4 + length || version > 1) _vsFail(`bad-${k.t}`)
  if (_vsZb(P, b, A, start + 4, length)) _vsNote(P, `${k.t}.times`)
}
