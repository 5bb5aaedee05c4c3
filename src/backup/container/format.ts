/**
 * The file in which a whole account travels: a header that anybody can read and that holds the sealed record, then frames,
 * each sealed under a key of its own. Every frame's key comes from the header's own bytes, so that nothing can be changed in
 * one part without closing the other. A stored sample keeps all of this as it is: no backup may ever become unreadable.
 */
import { enc, gConcat, hex, u32le } from '../../base/bytes.ts'
import { fmtFixed, fmtSize } from '../../base/sizes.ts'
import { IDB_ARCH, IDB_FILES } from '../../base/store-names.ts'
import { t } from '../../base/text.ts'
import { now } from '../../base/time.ts'
import { sha256 } from '../../core/index.ts'
import { BACKUP_KDF } from '../../vault/index.ts'

export const BK_MAGIC = Uint8Array.of(0x5a, 0x45, 0x4c, 0x4e, 0x41, 0x42, 0x4b, 0x01) // "ZELNABK", 1
const BK_EXT = '.zelnabak'

/** Sealing a frame of this size fits between two pictures on the screen. */
export const BK_FRAME = 1_048_576
/** Nonce and tag. */
export const BK_SEAL = 28
export const BK_REC_HDR = 7
export const BK_TRAILER = 53
export const BK_HDR_MAX = 64 * 1_048_576
export const BK_FRAME_MAX = 64 * 1_048_576
/** Length, nonce and tag around every payload. */
export const AROUND = 4 + BK_SEAL
export const TRAILER_FRAME = AROUND + BK_TRAILER

export const DATA = 1
export const TRAILER = 2

export interface StoreSpec {
  id: number
  name: 'files' | 'arch'
  db(): string
}
/** In this order they are written: a file that is cut off loses its end, and messages are dearer than pictures. */
export const BK_STORES: readonly StoreSpec[] = [
  { id: 2, name: 'arch', db: IDB_ARCH },
  { id: 1, name: 'files', db: IDB_FILES },
]

/** Says nothing of whose account it is. */
export const bkName = (): string => `zelna-account-${new Date(now()).toISOString().slice(0, 10)}${BK_EXT}`

const GIB = 2 ** 30
export const bkFmt = (bytes: number): string => (bytes >= GIB ? `${fmtFixed(bytes / GIB, 2)} ${t('unit.gb')}` : fmtSize(bytes))

export async function bkSniffV4(file: Blob): Promise<boolean> {
  try {
    const start = new Uint8Array(await file.slice(0, 8).arrayBuffer())
    return start.length === 8 && BK_MAGIC.every((byte, at) => byte === start[at])
  } catch {
    return false
  }
}

// ── The header ───────────────────────────────────────────────────────────────────────────────────────────────────

/** What the measuring pass found: the frames that follow are exactly these. */
export interface Layout {
  frames: number
  records: number
  payloadBytes: number
  valBytes: number
}

export interface BackupHeader {
  fmt: 'zelna-backup'
  v: 4
  kdf: { m: number; t: number; p: number }
  salt: string
  frame: number
  size: number
  frames: number
  records: number
  bytes: number
  zelna: string
}

/** `size` stands inside of what it measures, and its digits count. */
export function bkHeader(man: Layout, rec: string, salt: Uint8Array): { bytes: Uint8Array; size: number; hdrLen: number } {
  const frameBytes = AROUND * man.frames + man.payloadBytes + TRAILER_FRAME
  const { m, t: passes, p } = BACKUP_KDF()
  // The record is megabytes long, so only what stands before it is written anew.
  const record = JSON.stringify(rec)
  const text = (size: number): string => {
    const { zelna: _, ...rest } = {
      fmt: 'zelna-backup', v: 4, kdf: { m, t: passes, p }, salt: hex(salt), frame: BK_FRAME, size, frames: man.frames, records: man.records,
      bytes: man.valBytes, zelna: '',
    } satisfies BackupHeader
    return JSON.stringify(rest).slice(0, -1)
  }
  const rest = `,"zelna":${record}}`
  const restLength = enc(rest).length
  const whole = (size: number): number => 12 + text(size).length + restLength + frameBytes
  let size = whole(0)
  for (let tries = 0; whole(size) !== size && tries < 8; tries++) size = whole(size)
  if (whole(size) !== size) throw new Error('bk-header-size')
  const json = enc(text(size) + rest)
  // No reader would take it.
  if (json.length > BK_HDR_MAX) throw new Error('bk-header-max')
  return { bytes: gConcat(BK_MAGIC, u32le(json.length), json), size, hdrLen: json.length }
}

// ── Keys ─────────────────────────────────────────────────────────────────────────────────────────────────────────

const FRAME_ROOT = enc('zelna/backup/root/1')
const FRAME_KEY = enc('zelna/backup/frame')
const CHAIN = enc('zelna/bk/chain')

export async function bkRootKey(backupKey: Uint8Array, salt: Uint8Array, hdrHash: Uint8Array): Promise<Uint8Array> {
  const material = await crypto.subtle.importKey('raw', backupKey as BufferSource, 'HKDF', false, ['deriveBits'])
  const info = gConcat(FRAME_ROOT, hdrHash) as BufferSource
  return new Uint8Array(await crypto.subtle.deriveBits({ name: 'HKDF', hash: 'SHA-256', salt: salt as BufferSource, info }, material, 256))
}

/** A frame opens only at its own place. */
export function bkFrameKeys(rootKey: Uint8Array): (at: number) => Uint8Array {
  const input = gConcat(FRAME_KEY, rootKey, new Uint8Array(4))
  const place = new DataView(input.buffer, input.length - 4)
  return (at) => {
    place.setUint32(0, at, true)
    return sha256(input)
  }
}

/** Over the tags of all frames: none can be left out or taken from an older file. */
export const bkChain0 = (hdrHash: Uint8Array): Uint8Array => sha256(CHAIN, hdrHash)
export const bkChainStep = (chain: Uint8Array, sealed: Uint8Array): Uint8Array => sha256(chain, sealed.subarray(-16))
