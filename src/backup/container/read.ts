/**
 * Reads a file back by ranges of it, a frame at a time. Each frame is proven by itself: damage can only take records away,
 * never bring in what its owner did not write.
 */
import { bytesEq, dec, hex, readU32le, readU64le, unhex, wipeBytes } from '../../base/bytes.ts'
import { open_local, sha256 } from '../../core/index.ts'
import { checkKdfParams } from '../../vault/index.ts'
import {
  BK_FRAME_MAX, BK_HDR_MAX, BK_MAGIC, BK_REC_HDR, BK_SEAL, BK_TRAILER, bkChain0, bkChainStep, bkFrameKeys, bkRootKey, DATA, TRAILER,
  type BackupHeader,
} from './format.ts'
import type { AbortFlag } from './write.ts'

export interface OpenedHeader {
  ok: true
  j: BackupHeader
  salt: Uint8Array
  hdrHash: Uint8Array
  /** Where the first frame begins. */
  off: number
}
type HeaderFault = 'read' | 'short' | 'magic' | 'hdrlen' | 'json' | 'fmt' | 'kdf' | 'salt' | 'size'

const range = async (file: Blob, from: number, length: number): Promise<Uint8Array> =>
  new Uint8Array(await file.slice(from, from + length).arrayBuffer())

/** Derives nothing: what the file asks for is bounded here. */
export async function bkOpenHeader(file: Blob): Promise<OpenedHeader | { ok: false; err: HeaderFault }> {
  const refuse = (err: HeaderFault) => ({ ok: false, err }) as const
  const read = (length: number) => range(file, 0, length).catch(() => null)
  const start = await read(12)
  if (!start) return refuse('read')
  if (start.length < 12) return refuse('short')
  if (!bytesEq(start.subarray(0, 8), BK_MAGIC)) return refuse('magic')
  const hdrLen = readU32le(start, 8)
  const off = 12 + hdrLen
  if (!hdrLen || hdrLen > BK_HDR_MAX || off > file.size) return refuse('hdrlen')
  const whole = await read(off)
  if (!whole) return refuse('read')
  if (whole.length < off) return refuse('short')
  let j: BackupHeader | null
  try {
    j = JSON.parse(dec(whole.subarray(12))) as BackupHeader | null
  } catch {
    return refuse('json')
  }
  if (j?.fmt !== 'zelna-backup' || j.v !== 4 || typeof j.zelna !== 'string' || typeof j.salt !== 'string') return refuse('fmt')
  try {
    checkKdfParams(j.kdf)
  } catch {
    return refuse('kdf')
  }
  if (!/^[0-9a-f]{32}$/i.test(j.salt)) return refuse('salt')
  if (!(typeof j.size === 'number' && j.size > 0 && file.size <= j.size)) return refuse('size')
  return { ok: true, j, salt: unhex(j.salt), hdrHash: sha256(whole), off }
}

/** Null: it does not open there. */
function tryOpen(key: Uint8Array, sealed: Uint8Array): Uint8Array | null {
  try {
    return open_local(key, sealed)
  } catch {
    return null
  }
}

const isFrameLength = (length: number): boolean => length > BK_SEAL && length <= BK_FRAME_MAX

/**
 * Whether the frames belong to this header, before anything is changed. One that does not open is ordinary damage; two are a
 * header that somebody altered, whose record alone still opens.
 */
export async function bkProbeFrames(file: Blob, h: OpenedHeader, key: Uint8Array): Promise<boolean> {
  const frameKey = bkFrameKeys(await bkRootKey(key, h.salt, h.hdrHash))
  try {
    for (let at = 0, off = h.off; at < 2; at++) {
      if (off + 4 > file.size) return true
      const length = readU32le(await range(file, off, 4))
      if (!isFrameLength(length)) return false
      if (off + 4 + length > file.size) return true
      if (tryOpen(frameKey(at), await range(file, off + 4, length))) return true
      off += 4 + length
    }
    return false
  } catch {
    // A file that cannot be read is the walk's to tell.
    return true
  }
}

export interface WalkVerdict {
  /** The end was found. */
  ok: boolean
  err?: 'cancel' | 'no-trailer' | 'cut' | 'len' | 'trailer'
  frames: number
  records: number
  /** Frames that did not open, or whose records do not fit into them. */
  bad: number
  trailer?: { frames: number; records: number; payloadBytes: number }
  chainOk: boolean
  eofOk: boolean
  truncated: boolean
}

export type OnRecord = (store: number, key: string, value: Uint8Array) => Promise<void>

/** `onRecord` sets the pace; its values are parts of a frame, to be copied by whoever keeps them. Wipes `backupKey`. */
export async function bkWalk(
  file: Blob, h: OpenedHeader, backupKey: Uint8Array, onRecord: OnRecord, { abort }: { abort?: AbortFlag } = {},
): Promise<WalkVerdict> {
  const frameKey = bkFrameKeys(await bkRootKey(backupKey, h.salt, h.hdrHash).finally(() => wipeBytes(backupKey)))
  const found = { records: 0, bad: 0 }
  const end = (frames: number, err: NonNullable<WalkVerdict['err']>): WalkVerdict =>
    ({ ok: false, err, frames, ...found, chainOk: false, eofOk: false, truncated: err === 'no-trailer' || err === 'cut' })
  let chain = bkChain0(h.hdrHash)
  let { off } = h
  for (let at = 0; ; at++) {
    if (abort?.on) return end(at, 'cancel')
    if (off >= file.size) return end(at, 'no-trailer')
    if (off + 4 > file.size) return end(at, 'cut')
    const length = readU32le(await range(file, off, 4))
    if (!isFrameLength(length)) return end(at, 'len')
    if (off + 4 + length > file.size) return end(at, 'cut')
    const sealed = await range(file, off + 4, length)
    off += 4 + length
    const before = chain
    chain = bkChainStep(chain, sealed)
    const payload = tryOpen(frameKey(at), sealed)
    if (payload?.[0] === TRAILER) {
      if (payload.length < BK_TRAILER) return end(at, 'trailer')
      const trailer = { frames: readU32le(payload, 1), records: readU64le(payload, 5), payloadBytes: readU64le(payload, 13) }
      const chainOk = trailer.frames === at && trailer.records === found.records && hex(payload.subarray(21, 53)) === hex(before)
      const eofOk = off === file.size
      return { ok: true, frames: at, ...found, trailer, chainOk, eofOk, truncated: !(eofOk && chainOk && !found.bad) }
    }
    if (payload?.[0] !== DATA || !(await eachRecord(payload, onRecord, found))) found.bad++
  }
}

/** False: a record runs past the end, and nothing after it can be found. */
async function eachRecord(payload: Uint8Array, onRecord: OnRecord, found: { records: number }): Promise<boolean> {
  const fields = new DataView(payload.buffer, payload.byteOffset, payload.length)
  for (let at = 1; payload.length - at >= BK_REC_HDR;) {
    const valueAt = at + BK_REC_HDR + fields.getUint16(at + 1, true)
    if (valueAt > payload.length) return false
    const end = valueAt + fields.getUint32(valueAt - 4, true)
    if (end > payload.length) return false
    await onRecord(payload[at]!, dec(payload.subarray(at + 3, valueAt - 4)), payload.subarray(valueAt, end))
    found.records++
    at = end
  }
  return true
}
