/** The account has opened: its key is the live one from here on, whatever led to it. */
import { _terminateArgonWorker, keys, sessKeyWrite, type StoredRecord } from '../vault/index.ts'
import { emojiNoteSuccess } from './pictures/record.ts'
import { armAutoLock } from './relock.ts'

export function takeKey(key: Uint8Array, record: StoredRecord): void {
  Object.assign(keys, { vaultKey: key, vaultSaltHex: record.salt!, vaultKdfLegacy: !record.kdf })
  sessKeyWrite()
  // Its memory never shrinks, and it is not needed again for hours.
  _terminateArgonWorker()
  armAutoLock()
  emojiNoteSuccess()
}
