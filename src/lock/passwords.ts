/**
 * Setting and changing what opens the account. The order never leaves an account that nothing opens: the record under the
 * new key is on the disk before the old key and the device's own secret are destroyed.
 */
import { hex, wipeBytes } from '../base/bytes.ts'
import { messageOf } from '../base/errors.ts'
import { markDirty, toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import {
  awaitWriterRole, deriveNewVaultKey, dropPictureCode, forgetBaseline, keys, mayChange, noKeyWords, rotateDeviceSecret, saveKeySwap, saveNow,
  sessKeyWrite,
} from '../vault/index.ts'
import { setPanicPassword } from './panic.ts'
import { ports } from './ports.ts'
import { lockBusy } from './relock.ts'
import { loadSos, sosReseal } from './sos/record.ts'

/**
 * True once the account opens with the new password. `emergency` is set with it, in the same record. False, after a notice:
 * everything is as it was.
 */
export async function setDevicePassword(password: string, emergency?: string): Promise<boolean> {
  if (!mayChange()) return false
  if (!(await ports.bindingKnown())) return false
  lockBusy('keyswap', true)
  let before = { ...keys }
  let key: Uint8Array | undefined
  let landed = false
  let noEmergency: (() => void) | undefined
  let sos: ReturnType<typeof loadSos> = null
  try {
    // A stronger key that an unlock laid ready belongs to the old password: it must not follow the new one.
    saveNow('before-rekey')
    // Only now: that save may have put it in force, and wiped the one before.
    before = { ...keys }
    sos = loadSos({ soft: true })
    const salt = crypto.getRandomValues(new Uint8Array(16))
    key = await deriveNewVaultKey(password, salt)
    Object.assign(keys, { vaultKey: key, vaultSaltHex: hex(salt), vaultKdfLegacy: false })
    // An account without any key had no writer until now.
    await awaitWriterRole()
    if (emergency) noEmergency = await setPanicPassword(emergency)
    landed = await saveKeySwap()
    if (!landed) toast(t('status.quotaStop'))
  } catch (error) {
    console.error('Zelna: setting a password failed:', messageOf(error))
    toast(t(noKeyWords(error, 'back.setPwFail')))
  }
  try {
    if (!landed) {
      Object.assign(keys, before)
      // An alert that was made anew meanwhile is sealed with the key that dies here.
      sosReseal(sos, 'after a change that came to nothing')
      // Whoever then leaves it out must not have one that they know nothing of.
      noEmergency?.()
      forgetBaseline()
      // The key-value store may hold the record under the key that dies here.
      saveNow('rekey-undone')
      wipeBytes(key)
      return false
    }
    if (before.vaultKey !== keys.deviceSecret) wipeBytes(before.vaultKey)
    sessKeyWrite({ rekey: true })
    // It sealed the key before.
    dropPictureCode()
    // Older copies of the record, in a backup of this disk, still open with the old secret.
    await rotateDeviceSecret(sos)
    // A lock button belongs to an account that can be locked.
    markDirty('nav')
    ports.armed()
    return true
  } finally {
    lockBusy('keyswap', false)
  }
}

/** A new emergency password for an account that has its own already. */
export async function setEmergencyPassword(password: string): Promise<boolean> {
  if (!mayChange()) return false
  try {
    await setPanicPassword(password)
    return true
  } catch (error) {
    console.error('Zelna: setting a password failed:', messageOf(error))
    toast(t(noKeyWords(error, 'back.setPwFail')))
    return false
  }
}
