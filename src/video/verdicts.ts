/** What this device could not play. Only for this run: a new version of the system may bring a decoder. */
import { now } from '../base/time.ts'
import type { Decodable, VidCodecInfo } from '../media/index.ts'
import { tileChanged } from './changes.ts'
import type { VidSource } from './source.ts'

export interface Refusal {
  why: string
  /** The decoder is the cause. */
  codec: boolean
  /** Its name for a tile, or empty. */
  format: string
  /** Foretold from the bytes alone: the person may try anyway. */
  pred: boolean
}
/** What is known of a file's bytes. */
export interface Facts {
  info: VidCodecInfo | null
  answer?: Decodable
  /** A picture of it was seen here. */
  played?: boolean
}

/** A second failure of the same kind within this time is no accident. */
const VID_SOFT_WIN = 600_000

export const VID_NOPLAY = new Map<string, Refusal>()
export const VID_CI = new Map<string, Facts>()
export const VID_SOFT = new Map<string, { n: number; t: number }>()
/** Their bytes are no longer on this device. */
const VID_MISSING = new Set<string>()

export const refusalOf = (fid: string | null): Refusal | undefined => (fid ? VID_NOPLAY.get(fid) : undefined)
export const isMissing = (fid: string | null): boolean => !!fid && VID_MISSING.has(fid)
export const answerFor = (fid: string | null): Decodable | undefined => (fid ? VID_CI.get(fid)?.answer : undefined)
export const codecOf = (fid: string | null): VidCodecInfo | null => (fid && VID_CI.get(fid)?.info) || null

/** True when it happened before, not long ago. */
export function repeats(fid: string | null): boolean {
  if (!fid) return false
  const before = VID_SOFT.get(fid)
  const n = before && now() - before.t < VID_SOFT_WIN ? before.n + 1 : 1
  VID_SOFT.set(fid, { n, t: now() })
  return n > 1
}

export function refuse(src: VidSource, refusal: Refusal): void {
  const fid = src.fid()
  if (fid) VID_NOPLAY.set(fid, refusal)
  tileChanged.emit(src.key)
}

export function lost(src: VidSource): void {
  const fid = src.fid()
  if (fid) VID_MISSING.add(fid)
  tileChanged.emit(src.key)
}

/** A picture of it was shown: whatever was thought before is wrong. */
export function sawPicture(src: VidSource): void {
  const fid = src.fid()
  if (!fid) return
  const facts = VID_CI.get(fid)
  if (facts) facts.played = true
  VID_SOFT.delete(fid)
  if (VID_NOPLAY.delete(fid)) tileChanged.emit(src.key)
}

export function forgetVerdicts(fid?: string): void {
  for (const memory of [VID_NOPLAY, VID_CI, VID_SOFT, VID_MISSING]) {
    if (fid === undefined) memory.clear()
    else memory.delete(fid)
  }
}
