/** The sealed record from outside: how it is told apart, decoded, opened and made. Its inside is fields.ts. */
import { b64dec, b64enc } from '../../base/base64.ts'
import { dec, hex, unhex } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { withWhole, type Piece } from '../../base/pieces.ts'
import { open_local, seal_local } from '../../core/index.ts'
import { ksOf } from '../keys/key-store.ts'
import { keys } from '../secrets.ts'
import type { KdfMarker, RecordHeader, SealedRecord, StoredRecord } from '../types.ts'

/** What every record under a password of today says: 256 MiB, one pass, one lane. */
export const INTERACTIVE_KDF: KdfMarker = { m: 262_144, t: 1, p: 1 }

export function parseRecord(stored: string | SealedRecord<Uint8Array> | null | undefined): StoredRecord | null {
  if (stored && typeof stored === 'object') {
    const { sealed, ...head } = stored
    return { ...head, blob: sealed }
  }
  try {
    const parsed: unknown = JSON.parse(stored ?? '')
    return isPlain(parsed) && parsed['enc'] === 1 ? (parsed as unknown as StoredRecord) : null
  } catch {
    return null
  }
}

export function isPlain(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

type TextRecord = StoredRecord & { blob: string }
/** The text of a record as it is stored. The blob's letters need no escaping, which spares a pass over megabytes. */
export function recordText({ enc: sealed, blob, ...rest }: TextRecord): string {
  return `{"enc":${sealed},"blob":"${blob}",${JSON.stringify(rest).slice(1)}`
}

/** What a record says of itself, or null for anything that is not one. */
export function hdrOf(record: unknown): RecordHeader | null {
  if (!isPlain(record)) return null
  const { enc: sealed, mode, salt, kdf } = record as unknown as StoredRecord
  return { enc: sealed, mode, salt, kdf }
}

const active: { header: RecordHeader | null | undefined } = { header: undefined }
/** The header of the record this run lives on: null when there is none, undefined while none was read. */
export function setHeader(header: RecordHeader | null): void {
  active.header = header
}

export const activeHeader = (): RecordHeader | null | undefined => active.header

/** A record without its inside, for a place that has no room for it. */
export const headerText = (): string => recordText({ ...active.header, enc: 1, blob: '' })

/** A password protects the account. A record sealed under the device secret opens without one and does not count. */
export function hasVault(): boolean {
  const header = active.header === undefined ? parseRecord(device.get('zelna')) : active.header
  return header?.enc === 1 && header.mode !== 'dev' && !!header.salt
}

/** The sealed bytes; null without any. Raises on text that is neither hex nor base64. */
function vaultBlobDecode(record: Pick<StoredRecord, 'blob' | 'fmt'>): Uint8Array | null {
  const { blob, fmt } = record
  if (blob instanceof Uint8Array) return blob.length ? blob : null
  if (typeof blob !== 'string' || !blob) return null
  const looksHex = blob.length % 2 === 0 && /^[0-9a-f]*$/i.test(blob)
  return fmt !== 'b64' && looksHex ? unhex(blob) : b64dec(blob)
}

/** The inner text as it was sealed, or an error when the key is not this record's or the record is damaged. */
export function openInner(record: StoredRecord, key: Uint8Array): Uint8Array {
  const blob = vaultBlobDecode(record)
  if (!blob) throw new Error('vault: the record holds nothing')
  return open_local(key, blob)
}

/** The same for whoever reads it, and does not load it. */
export const openRecord = (record: StoredRecord, key: Uint8Array): string => dec(openInner(record, key))

/** Seals the inner state under the live key. Without one this raises: secrets are never written open. */
export function sealRecord(inner: readonly Piece[], asHex: boolean): SealedRecord<Uint8Array> {
  if (!keys.vaultKey) throw new Error('no-vault-key')
  const { vaultKey } = keys
  return { ...recordHead(asHex), sealed: withWhole(inner, (whole) => seal_local(vaultKey, whole)) }
}

/** What a record made now says of itself. */
export function recordHead(asHex = false): Omit<StoredRecord, 'blob'> {
  const head: Pick<StoredRecord, 'enc' | 'fmt'> = { enc: 1, ...(asHex ? {} : { fmt: 'b64' }) }
  if (!keys.vaultSaltHex) return { ...head, mode: 'dev' }
  const ks = ksOf(keys.vaultKey)
  const kdf = ks ? { ...INTERACTIVE_KDF, ks } : INTERACTIVE_KDF
  return { ...head, mode: 'pass', salt: keys.vaultSaltHex, ...(keys.vaultKdfLegacy ? {} : { kdf }) }
}

/** Names the key of a record without telling it: another name, another key. */
export const keyName = ({ salt, kdf }: Pick<StoredRecord, 'salt' | 'kdf'>): string => (salt ? `${salt}:${kdf?.ks?.id ?? ''}` : '')

export const withText = ({ sealed, ...head }: SealedRecord<Uint8Array>): TextRecord =>
  ({ ...head, blob: head.fmt === 'b64' ? b64enc(sealed) : hex(sealed) })
