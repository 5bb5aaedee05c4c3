/**
 * A picture code holds the account's key, sealed outside of the record. Whatever gives the account another key drops it here, and
 * its owner hears of it before they stand in front of a screen without pictures.
 */
import { device } from '../../base/device.ts'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'

export const PICTURE_CODE = 'zelna_emoji'
/** How often somebody missed. */
export const PICTURE_MISSES = 'zelna_emoji_fail'
/** After the notice of what changed the key. */
const TELL_MS = 2500

/** `silent`: its owner removed it, or the account goes with it. */
export function dropPictureCode({ silent = false } = {}): void {
  const held = device.get(PICTURE_CODE) !== null
  device.forget('key')
  if (held && !silent) setTimeout(() => toast(t('em.ksReenrol')), TELL_MS)
}

/** One that was mixed with a secret of the device which is gone opens nothing. */
export function dropBoundPictureCode(): void {
  try {
    if ((JSON.parse(device.get(PICTURE_CODE) ?? '{}') as { devBound?: unknown }).devBound) dropPictureCode()
  } catch {
    // An unreadable record enrols nobody.
  }
}
