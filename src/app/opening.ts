/**
 * From the stored record to the inner state: with which key it is opened, and whether the person is asked for anything.
 * A record that nothing can open is never silently replaced, and a store that gives no answer is never an empty one.
 */
import { uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { dec, wipeBytes } from '../base/bytes.ts'
import { open_local } from '../core/index.ts'
import { keys, type StoredRecord, trySessUnlockWrapped, vaultBlobDecode, type VaultPick } from '../vault/index.ts'

/** What the stored text is, told by its form alone. */
export type Shape =
  | { kind: 'none' }
  /** Written before records were sealed: the inner state itself. */
  | { kind: 'plain'; text: string }
  | { kind: 'device'; record: StoredRecord }
  | { kind: 'password'; record: StoredRecord }
  /** Neither: a broken record, or one of a later format. It keeps every byte until its owner decides. */
  | { kind: 'damaged' }

export function shapeOf(raw: string | null): Shape {
  if (!raw) return { kind: 'none' }
  let parsed: unknown
  try {
    parsed = JSON.parse(raw)
  } catch {
    return { kind: 'damaged' }
  }
  if (typeof parsed !== 'object' || !parsed) return { kind: 'damaged' }
  const record = parsed as Partial<StoredRecord> & { account?: unknown }
  if (record.enc === 1) {
    if (record.mode === 'dev' || !record.salt) {
      return record.blob ? { kind: 'device', record: record as StoredRecord } : { kind: 'damaged' }
    }
    return record.blob ? { kind: 'password', record: record as StoredRecord } : { kind: 'damaged' }
  }
  return record.enc === undefined && typeof record.account === 'string' ? { kind: 'plain', text: raw } : { kind: 'damaged' }
}

export type Opened =
  | { kind: 'inner'; text: string }
  /** Nothing stored, or a reset its owner agreed to: a new account. `consented` tells the second. */
  | { kind: 'new'; consented: boolean }
  /** A screen waits for the person; nothing was changed. */
  | { kind: 'stopped'; message?: string }

export interface Doorkeeper {
  /** The unlock screen: gives the inner text once the password opened the record. Null shows its damaged form, which ends only in a reset. */
  unlockFlow(record: StoredRecord | null): Promise<string>
}

export async function openRecord(pick: VaultPick, doorkeeper: Doorkeeper): Promise<Opened> {
  if (pick.err === 'corrupt') return { kind: 'inner', text: await doorkeeper.unlockFlow(null) }
  if (pick.err) return { kind: 'stopped', message: t('boot.vaultIo') }

  const shape = shapeOf(pick.raw)
  switch (shape.kind) {
    case 'none':
      return { kind: 'new', consented: false }
    case 'plain':
      return { kind: 'inner', text: shape.text }
    case 'damaged':
      return { kind: 'inner', text: await doorkeeper.unlockFlow(null) }
    case 'password':
      return { kind: 'inner', text: (await trySessUnlockWrapped(shape.record)) ?? (await doorkeeper.unlockFlow(shape.record)) }
    case 'device': {
      if (!keys.deviceSecret) return { kind: 'stopped', message: t('boot.storeUnavail') }
      const text = openWith(keys.deviceSecret, shape.record)
      if (text !== null) return { kind: 'inner', text }
      if (await uiConfirm(t('boot.decryptFail'), { danger: true })) return { kind: 'new', consented: true }
      return { kind: 'stopped', message: t('boot.vaultIo') }
    }
    default:
      return shape satisfies never
  }
}

function openWith(key: Uint8Array, record: StoredRecord): string | null {
  const sealed = vaultBlobDecode(record)
  if (!sealed) return null
  let plain: Uint8Array | undefined
  try {
    plain = open_local(key, sealed)
    return dec(plain)
  } catch {
    return null
  } finally {
    wipeBytes(plain)
  }
}
