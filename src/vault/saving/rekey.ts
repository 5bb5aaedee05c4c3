/** A new key found at the unlock, which the writer puts in force right before its next record. */
import { wipeBytes } from '../../base/bytes.ts'
import { dropPictureCode } from '../keys/picture-code.ts'
import { sessKeyWrite } from '../keys/session-key.ts'
import { ports } from '../ports.ts'
import { keys } from '../secrets.ts'

export interface StagedKey {
  key: Uint8Array
  salt: string
  old: Uint8Array
}
let staged: StagedKey | undefined
/** The alert record as opened under the replaced key; it follows the new one only after that has landed. */
let sos: unknown

/** After an unlock of a record with an older derivation. */
export function stageRekey(next: StagedKey): void {
  staged = next
}

export const rekeyStaged = (): boolean => staged !== undefined

export function applyPendingRekey(): void {
  if (!staged) return
  const { key, salt, old } = staged
  staged = undefined
  // Read while the old key is still the live one, or its address half is lost.
  sos = ports.loadSos() ?? sos
  keys.vaultKey = key
  keys.vaultSaltHex = salt
  keys.vaultKdfLegacy = false
  sessKeyWrite({ rekey: true })
  wipeBytes(old)
  // A picture code wraps the old key.
  dropPictureCode()
}

export const sosWaits = (): boolean => sos !== undefined

/** A record under the new key is on the disk. */
export function resealSos(): void {
  if (sos === undefined) return
  const waiting = sos
  sos = undefined
  ports.sosReseal(waiting, 'under the re-keyed vault')
}
