/** The account has opened: its key is the live one from here on, whatever led to it. */
import { _terminateArgonWorker, keys, noteBinding, sessKeyWrite, type StoredRecord } from '../vault/index.ts'
import { emojiNoteSuccess } from './pictures/record.ts'
import { armAutoLock } from './relock.ts'

export function takeKey(key: Uint8Array, record: StoredRecord): void {
  // Pictures give the key itself, and nothing of what made it.
  noteBinding(key, record.kdf?.ks)
  Object.assign(keys, { vaultKey: key, vaultSaltHex: record.salt!, vaultKdfLegacy: !record.kdf })
  sessKeyWrite()
  // Its memory never shrinks, and it is not needed again for hours.
  _terminateArgonWorker()
  armAutoLock()
  emojiNoteSuccess()
}
