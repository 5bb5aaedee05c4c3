/**
 * What a strip will overwrite, noted while the file is walked. Nothing is inserted, removed or moved, so every offset and
 * index in the file stays right.
 */
import { _VS_WIN, type ByteReader } from './reader.ts'
import { _vsFail } from './refusal.ts'

/** One stretch that is overwritten: with `w`, or with zeros. */
export interface Patch {
  o: number
  n: number
  w?: Uint8Array
}

/** Boxes, elements and picture units seen so far: a small file can claim a great many. */
export interface Nodes {
  n: number
  max?: number
}

export interface Patches {
  patches: Patch[]
  /** What carried information, in a few printable words each; for diagnostics. */
  removed: string[]
  nodes: Nodes
}

/** What the container says of its picture. Never a proof of anything. */
export interface MediaInfo {
  /** Seconds. */
  dur: number
  w: number
  h: number
  /** Degrees clockwise. */
  rot: number
}

export type ContainerKind = 'mp4' | 'mov' | 'webm' | 'mkv'

export interface StripPlan extends Patches {
  rd: ByteReader
  size: number
  kind: ContainerKind
  mime: string
  video: boolean
  audio: boolean
  info: MediaInfo
  /** Bytes of media data outside every sample that stays. */
  gap: number
}

export const _VS_MAX_DEPTH = 24
export const _VS_MAX_NODES = 4_000_000
export const _VS_MAX_MOOV = 64 << 20
export const _VS_MAX_BOX = 16 << 20
const MAX_NOTES = 64

export function countNode(nodes: Nodes, refusal: string): void {
  if (++nodes.n > (nodes.max ?? _VS_MAX_NODES)) _vsFail(refusal)
}

export function _vsZ(P: Patches, o: number, n: number): void {
  if (n > 0) P.patches.push({ o, n })
}
export function _vsW(P: Patches, o: number, w: Uint8Array): void {
  P.patches.push({ o, n: w.length, w })
}

/** Zeros over `n` bytes of a buffer that lies at `A` in the file, unless they are zero already. */
export function _vsZb(P: Patches, b: Uint8Array, A: number, i: number, n: number): boolean {
  for (let at = i; at < i + n; at++) {
    if (b[at] === 0) continue
    _vsZ(P, A + i, n)
    return true
  }
  return false
}
/** The same for other bytes than zeros. */
export function _vsWb(P: Patches, b: Uint8Array, A: number, i: number, w: Uint8Array): boolean {
  if (w.every((byte, at) => byte === b[i + at])) return false
  _vsW(P, A + i, w)
  return true
}

/** QuickTime's own tags begin with "©", which is kept readable. */
export function _vsNote(P: Patches, label: string): void {
  const printable = label.replace(/[^\x20-\x7e©]/g, (letter) => `\\x${letter.charCodeAt(0).toString(16).padStart(2, '0')}`)
  if (P.removed.length < MAX_NOTES && !P.removed.includes(printable)) P.removed.push(printable)
}

/** True when the file already reads as the plan would leave it. */
export async function _vsNoop(rd: ByteReader, P: Patches): Promise<boolean> {
  for (const { o, n, w } of P.patches) {
    for (let done = 0; done < n;) {
      const wanted = Math.min(n - done, _VS_WIN)
      const piece = await rd.get(o + done, wanted)
      if (piece.length < wanted) return false
      for (let i = 0; i < wanted; i++) if (piece[i] !== (w ? w[done + i] : 0)) return false
      done += wanted
    }
  }
  return true
}
