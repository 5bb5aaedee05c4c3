/** Vouchers as the account's record holds them, each the secrets of one note. The record is read anew at each use. */
import { keepField, namesRecord } from '../../record.ts'
import type { SetNumber } from '../rules/layouts.ts'

type Hex = string

/**
 * `wait`: not in the registry's list yet. `live`: to be spent. `spending`: it may have left. `spent`: by this account's doing.
 * `gone`: somebody else had its secrets too.
 */
export type NoteState = 'wait' | 'live' | 'spending' | 'spent' | 'gone'
/** How it came. Of a `bearer` note the giver may have kept a copy. */
export type Source = 'recv' | 'refund' | 'refresh' | 'bearer' | 'conv' | 'found'

/** Times in Unix seconds. */
export interface KeptNote {
  c: Hex
  nk: Hex
  rk: Hex
  nf: Hex
  st: NoteState
  src: Source
  /** The number that it follows from, of the account's own ones. */
  j?: number
  at: number
  /** The entry that spends it, and what for. */
  job?: Hex
  spend?: { ctx: Hex; ref: string | null; at: number }
  spentAt?: number
  /** Moves of a bearer note into one of one's own: how many, when the next may come, and whether one has begun. */
  rfN?: number
  rfNext?: number
  act?: true
}

/** A coin that becomes a note of one's own. */
export interface Conversion {
  /** The coin's key, until the note is there. */
  mk: Hex | null
  c: Hex
  sigma: Hex
  at: number
  st: 'commit' | 'sent' | 'revealed' | 'done' | 'failed'
  m: Hex | null
  commit: Hex | null
  reveal: Hex | null
  /** When the second entry was taken: from then on it grows old. */
  revealedAt?: number
}

export interface KeptVouchers {
  v: 2
  notes: KeptNote[]
  /** The note behind the code that was shown last, until it is paid. */
  recv: Hex | null
  /** How much of each list this device holds, proven at which block. */
  tiles: Partial<Record<SetNumber, { n: number; at: number; pin: Hex | null }>>
  nextSync: number
  conv: Conversion[]
  /** The number of the next note. */
  ctr: number
  /** One's own notes have to be looked for before another one is made. */
  rescan: boolean
  actSync?: number
}

const blank = (): KeptVouchers => ({ v: 2, notes: [], recv: null, tiles: {}, nextSync: 0, conv: [], ctr: 0, rescan: false })

export function vouchersRecord(): KeptVouchers {
  const stored = namesRecord().nsNotes as Partial<KeptVouchers> & { v?: number } | undefined
  if (stored?.v === 2) return stored as KeptVouchers
  return stored?.v === 1 ? { ...blank(), ...stored, v: 2, ctr: 0, rescan: false } : blank()
}

/** Gives what `edit` gives. Nothing changes where nothing may be written. */
export function changeVouchers<T>(edit: (record: KeptVouchers) => T): T {
  const record = vouchersRecord()
  const result = edit(record)
  keepField('nsNotes', record)
  return result
}
export const forgetVouchers = (): boolean => keepField('nsNotes', undefined)
