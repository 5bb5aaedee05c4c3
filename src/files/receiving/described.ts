/** What a peer says of a file, cut down to what a message may keep. */
import { dec } from '../../base/bytes.ts'
import { VID_TH_RE } from '../../media/index.ts'
import { secsForTtl } from '../../messaging/index.ts'
import type { FileRef, Message } from '../../state/types.ts'
import { safeMeta } from '../../vault/index.ts'
import { fitName, VN_VIEW_SECS } from '../sending/described.ts'

const TYPE_CHARS = 100

const clamped = (value: unknown, least: number, most: number): number =>
  Math.min(most, Math.max(least, Number.isFinite(value) ? (value as number) : least))
const textOf = (value: unknown, most: number, otherwise: string): string => String(value ?? '').slice(0, most) || otherwise
/** Line breaks and marks that turn the direction would let a name show another ending than it has, or look like the system's own line. */
export const flat = (name: string): string =>
  name.replace(/[\p{Cc}\p{Zl}\p{Zp}\u061c\u200b\u200e\u200f\u202a-\u202e\u2066-\u2069\ufeff]+/gu, ' ').trim()

/** A file's name as it is shown and saved, whoever gave it. */
export const nameFrom = (given: unknown): string => fitName(flat(String(given ?? '')))

/** Nothing when it is no description. */
export function metaIn(payload: Uint8Array): Record<string, unknown> | undefined {
  try {
    return safeMeta(JSON.parse(dec(payload)))
  } catch {
    return undefined
  }
}

/** What a message keeps of a peer's description, group messages included. */
export function fileOf(meta: Record<string, unknown>): FileRef {
  const { w, h, vid, voice, vnote, wave, th } = meta
  const dur = clamped(meta['dur'], 0, 60)
  const seconds = clamped(meta['dur'], 0, 86_400)
  return {
    name: nameFrom(meta['name']),
    mime: textOf(meta['mime'], TYPE_CHARS, 'application/octet-stream'),
    size: meta['size'] as number,
    ...(Number(w) > 0 && Number(h) > 0 && { w: Math.trunc(clamped(w, 1, 10_000)), h: Math.trunc(clamped(h, 1, 10_000)) }),
    ...(voice && dur > 0 ? {
      voice: true, dur, ...(Array.isArray(wave) && { wave: wave.slice(0, 64).map((height) => Math.trunc(clamped(height, 0, 255))) }),
    } : {}),
    ...(vnote ? { vnote: true, ...(dur > 0 && { dur }) } : {}),
    ...(vid && !voice && !vnote ? {
      vid: true, ...(seconds > 0 && { dur: Math.round(seconds * 10) / 10 }),
      ...(typeof th === 'string' && VID_TH_RE.test(th) && { th }),
    } : {}),
  }
}

const chosen = (vttl: unknown): number => clamped(vttl || VN_VIEW_SECS, 10, 60) * 1000

/** How long the file is seen, in milliseconds; 0 for always. The seconds of a round film begin when it plays. */
export const lifetimeOf = ({ vnote, vttl, ttl }: Record<string, unknown>): number => (vttl && !vnote ? chosen(vttl) : secsForTtl(Number(ttl)))
export const playTimeOf = ({ vnote, vttl }: Record<string, unknown>): Pick<Message, 'playMs'> => (vnote ? { playMs: chosen(vttl) } : {})
