/**
 * What the unlock screen knows of a picture code before any key exists: the hundred pictures to show, and the account's key
 * sealed under the code. How often somebody has missed stands beside it and outlives every reload.
 */
import { device } from '../../base/device.ts'
import { isDue, now } from '../../base/time.ts'
import type { Hex } from '../../state/types.ts'
import { dropPictureCode, PICTURE_CODE as RECORD, PICTURE_MISSES as FAILS, type KeyBinding } from '../../vault/index.ts'

export const EMOJI_POOL = 100
/** Their order counts too. */
export const EMOJI_SECRET = 8

const ID = /^e\d{3}$/

export interface EmojiRecord {
  /** Sorted: its order tells nothing. */
  pool: string[]
  salt: Hex
  verifier: Hex
  wrapped: Hex
  /** The device secret was mixed in. */
  devBound: boolean
  /** The phone's key through which it goes as well. */
  ks?: KeyBinding
  v: 1 | 2
  /** From a version that stored the code in the order of its taps: it counts as known to others. */
  legacy?: boolean
  /** Its owner was told so. */
  noticed?: boolean
}

/** Null: no picture code, or a record that is none. */
export function emojiRec(): EmojiRecord | null {
  try {
    const stored = JSON.parse(device.get(RECORD) ?? 'null') as Partial<EmojiRecord> | null
    if (!stored) return null
    const { pool, salt, verifier, wrapped } = stored
    if (![salt, verifier, wrapped].every((text) => typeof text === 'string')) return null
    if (!Array.isArray(pool) || new Set(pool).size !== EMOJI_POOL || pool.length !== EMOJI_POOL) return null
    if (!pool.every((id) => typeof id === 'string' && ID.test(id))) return null
    const { id, kcv, lvl } = stored.ks ?? {}
    const ks = typeof id === 'string' && typeof kcv === 'string' ? { ks: { v: 1, id, kcv, lvl: String(lvl ?? '') } as const } : {}
    return {
      ...ks, pool, salt: salt!, verifier: verifier!, wrapped: wrapped!, devBound: !!stored.devBound, v: stored.v === 2 ? 2 : 1,
      legacy: !!stored.legacy, noticed: !!stored.noticed,
    }
  } catch {
    return null
  }
}

export const emojiRecSave = (record: EmojiRecord): boolean => device.set(RECORD, JSON.stringify(record))

/** By its owner. */
export const emojiRecClear = (): void => dropPictureCode({ silent: true })

/** True when its owner is to be told that the code may be known; only once. */
export function mendOldRecord(): boolean {
  const record = emojiRec()
  if (!record) return false
  if (record.v !== 2) emojiRecSave({ ...record, pool: record.pool.toSorted(), v: 2, legacy: true })
  else if (!record.legacy || record.noticed) return false
  return true
}
export function noteOldRecordTold(): void {
  const record = emojiRec()
  if (record) emojiRecSave({ ...record, noticed: true })
}

// ── Misses ───────────────────────────────────────────────────────────────────────────────────────────────────────

export interface EmojiFails {
  fails: number
  /** Until then no pictures are shown. */
  lockedUntil: number
  /** Closed until the password has opened the account. */
  elocked: boolean
}

/** Milliseconds to wait after so many misses; -1 closes the picture code. */
function emojiFailDelay(fails: number): number {
  if (fails >= 10) return -1
  return fails >= 5 ? 60_000 : fails >= 3 ? 10_000 : 0
}

export function emojiFailRec(): EmojiFails {
  let stored: Partial<EmojiFails> | null = null
  try {
    stored = JSON.parse(device.get(FAILS) ?? 'null') as Partial<EmojiFails> | null
  } catch {
    // As if there were none.
  }
  return { fails: Number(stored?.fails) || 0, lockedUntil: Number(stored?.lockedUntil) || 0, elocked: !!stored?.elocked }
}

export function emojiNoteFail(): EmojiFails {
  const noted = emojiFailRec()
  const delay = emojiFailDelay(++noted.fails)
  if (delay > 0) noted.lockedUntil = now() + delay
  if (delay < 0) noted.elocked = true
  device.set(FAILS, JSON.stringify(noted))
  return noted
}

export const emojiNoteSuccess = (): void => device.remove(FAILS)

/** In milliseconds. A clock that was set back must not close the pictures until it has caught up. */
export function emojiWait({ fails, lockedUntil } = emojiFailRec()): number {
  return isDue(lockedUntil, emojiFailDelay(fails)) ? 0 : lockedUntil - now()
}
