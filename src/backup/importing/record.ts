/** The sealed account inside of every kind of file, opened with the password that its owner types. */
import { unhex, wipeBytes } from '../../base/bytes.ts'
import { t } from '../../base/text.ts'
import { checkKdfParams, deriveBackupKey, deriveKey, openRecord, type StagedError, type StoredRecord } from '../../vault/index.ts'
import { screens } from '../ports.ts'

export const askFilePassword = (): Promise<string | null> =>
  screens.backupPassFlow(false, { title: t('back.accPwTitle'), desc: t('back.importPwDesc') })

/** `key` is the caller's, to be wiped. */
export type OpenedAccount = { inner: string; key: Uint8Array } | { err: string }

export async function openAccount(record: StoredRecord, pw: string): Promise<OpenedAccount> {
  let key: Uint8Array | undefined
  try {
    const salt = unhex(record.salt!)
    // One that asks for gigabytes or minutes is no wrong password, and must not look like one.
    if (record.kdf?.m && !isBearable(record.kdf)) return { err: t('imp.errKdf') }
    key = record.kdf?.m ? await deriveBackupKey(pw, salt, record.kdf) : await deriveKey(pw, salt)
    return { inner: openRecord(record, key), key }
  } catch (error) {
    wipeBytes(key)
    return { err: t((error as StagedError).bkStage === 'kdf' ? 'bk.kdfFail' : 'imp.errWrongPw') }
  }
}

function isBearable(kdf: unknown): boolean {
  try {
    checkKdfParams(kdf)
    return true
  } catch {
    return false
  }
}

/** Sealed with the account, so nobody can turn it; undefined in files from before. */
export function bkInnerStatus(inner: string): unknown {
  try {
    return (JSON.parse(inner) as { selfStatus?: unknown }).selfStatus
  } catch {
    return undefined
  }
}
