/** Uploads and downloads. They stand in the saved record, so that a restart goes on where the last piece was taken. */
import { HEX16, HEX32 } from '../base/bytes.ts'
import { markDirty } from '../base/screens.ts'
import { signal } from '../base/signal.ts'
import { now } from '../base/time.ts'
import { findMine } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { Hex, Message, PeerKey } from '../state/types.ts'
import { saveSoft } from '../vault/index.ts'
import { file2_box_chunks } from '../core/index.ts'
import type { NewSend } from './engine/send.ts'
import type { Download, OutRecord } from './types.ts'

/** An erase of a received file: its mailbox, the place that erases it, and the day of its newest envelope. */
export interface OwedErase {
  from: PeerKey
  mb: Hex
  a: Hex
  d: number
  t0: number
}
/** A group member's word to the sender that the file arrived. */
export interface OwedReport {
  to: PeerKey
  fid: Hex
  at: number
  t0: number
}

export const f2 = {
  out: {} as Record<string, OutRecord>,
  /** By the id of their message. */
  downloads: {} as Record<string, Download>,
  got: [] as OwedReport[],
  erases: [] as OwedErase[],
}

/** A bubble's file moved on: its owner changes the bubble in place. */
export const fileMoved = signal<Message>()

export function savedFiles(): unknown {
  const { out, downloads, got, erases } = f2
  const fetches = Object.keys(downloads).length > 0
  if (!Object.keys(out).length && !fetches && !got.length && !erases.length) return undefined
  return { out, ...(fetches && { downloads }), ...(got.length && { got }), ...(erases.length && { erases }) }
}

export function loadFiles(stored: unknown): void {
  f2.out = {}
  const { out, downloads, got, erases } = (stored ?? {}) as {
    out?: Record<string, Partial<OutRecord> | null>; downloads?: Record<string, Download | null>; got?: OwedReport[]; erases?: OwedErase[]
  }
  f2.downloads = Object.fromEntries(Object.entries(downloads ?? {}).filter((entry): entry is [string, Download] => {
    const [id, download] = entry
    return download?.id === id && typeof download.k === 'string' && Number.isFinite(download.at) && download.have >= 0 && download.of > 0
  }))
  f2.got = Array.isArray(got) ? got.filter((owed) => HEX16.test(owed?.fid) && typeof owed.to === 'string') : []
  f2.erases = Array.isArray(erases) ? erases.filter((owed) => HEX16.test(owed?.mb) && HEX32.test(owed.a)) : []
  for (const [fid, record] of Object.entries(out ?? {})) if (record && isSound(fid, record)) f2.out[fid] = record
}

function isSound(fid: string, record: Partial<OutRecord>): record is OutRecord {
  const { k, id, n, mbs, via, ph, er } = record
  if (record.fid !== fid || !HEX16.test(fid) || typeof k !== 'string' || typeof id !== 'string' || !n || n < 1) return false
  const boxes = Math.ceil(n / file2_box_chunks())
  // For an erase its keys are enough.
  if (!Array.isArray(mbs) || (mbs.length !== boxes && !er) || !mbs.every((box) => HEX16.test(box))) return false
  record.via = Array.isArray(via) ? via : []
  record.ph = Math.min(3, Math.max(0, Math.trunc(Number(ph) || 0))) as OutRecord['ph']
  if (!Array.isArray(record.hw) || !record.hw.length) delete record.hw
  return true
}

export function addRecord(made: NewSend, rest: Pick<OutRecord, 'id' | 'k' | 'sz' | 'lid' | 'lc' | 'meta'> & Partial<OutRecord>): OutRecord {
  const at = now()
  return (f2.out[made.fid] = { ...made, ok: '', ph: 0, t0: at, at, via: [], ...rest })
}

/** The vault may be read again under a run: the record that came instead goes on by itself. */
export const isCurrent = (record: OutRecord): boolean => f2.out[record.fid] === record

/** The upload behind a message; one whose erase waits no longer counts. */
export const recordOf = (id: string): OutRecord | undefined => Object.values(f2.out).find((record) => record.id === id && !record.er)

/** A member of a group has the whole file. */
export function noteArrival(member: PeerKey, fid: string): void {
  const record = f2.out[fid]
  if (!record?.need?.includes(member) || record.got?.includes(member)) return
  record.got = [...record.got ?? [], member]
  saveSoft('f2')
}

export const ofGroup = ({ k }: Pick<OutRecord, 'k'>): boolean => k.startsWith('g:')

type Transfer = Pick<OutRecord, 'id' | 'k'>

/**
 * What is in memory of it, also where its chat was cleared: what was sent before that arrives all the same. Nothing when it was deleted,
 * lies in the archive, or its chat is gone.
 */
export function messageOf(transfer: Transfer): Message | null {
  if (!ofGroup(transfer)) return findMine(transfer.k, transfer.id) ?? null
  const { cleared = [], messages = [] } = state.groups[transfer.k.slice(2)] ?? {}
  return [...messages, ...cleared].find(({ id }) => id === transfer.id) ?? null
}

export function repaint(m?: Message | null): void {
  if (m) fileMoved.emit(m)
  markDirty('chat', 'contacts')
}

// ── Which pieces are taken: a bit each ───────────────────────────────────────────────────────────────────────────

export function readBits(text: string, n: number): Uint8Array {
  const bits = new Uint8Array(Math.ceil(n / 8))
  for (let at = 0; at < bits.length && at * 2 + 1 < text.length; at++) bits[at] = parseInt(text.slice(at * 2, at * 2 + 2), 16) || 0
  return bits
}
export const hasBit = (bits: Uint8Array, i: number): boolean => !!(bits[i >> 3]! & (1 << (i & 7)))
export const setBit = (bits: Uint8Array, i: number): void => void (bits[i >> 3]! |= 1 << (i & 7))
