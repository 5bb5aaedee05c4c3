/** The account under a password: what a file begins with, and what a move by code carries. */
import { enc, hex, wipeBytes } from '../../base/bytes.ts'
import { seal_local } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import { BACKUP_KDF, deriveBackupKey } from '../../vault/index.ts'
import { exportInner } from './inner.ts'
import { transferPassword } from './password.ts'

export interface SealedAccount {
  /** The record, as text. */
  rec: string
  /** The caller's, to be wiped. */
  key: Uint8Array
  salt: Uint8Array
}

/**
 * `inner` gives the account's text, after the seconds that the derivation takes and right before the sealing: a move freezes
 * this device in the same step.
 */
export async function bkSealRecord(pw: string, optical: boolean, inner = () => exportInner(optical)): Promise<SealedAccount> {
  const salt = crypto.getRandomValues(new Uint8Array(16))
  const { m, t, p } = BACKUP_KDF()
  const key = await deriveBackupKey(pw, salt, { m, t, p })
  try {
    const blob = hex(seal_local(key, enc(inner())))
    return { rec: JSON.stringify({ enc: 1, mode: 'pass', kdf: { m, t, p }, salt: hex(salt), blob }), key, salt }
  } catch (error) {
    wipeBytes(key)
    throw error
  }
}

/** Identity, keys, contacts, settings and history, without a single file. */
export async function sealBundleWithPassword(pw: string, optical: boolean, inner?: () => string): Promise<string> {
  const { rec, key } = await bkSealRecord(pw, optical, inner)
  wipeBytes(key)
  return JSON.stringify({ v: 2, zelna: rec, status: state.selfStatus })
}

/** Null: the password was not given, or was wrong. */
export async function buildTransferBundle(optical: boolean, inner?: () => string): Promise<string | null> {
  const pw = await transferPassword()
  return pw === null ? null : sealBundleWithPassword(pw, optical, inner)
}
