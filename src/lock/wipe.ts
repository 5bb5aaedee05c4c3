import { device } from '../base/device.ts'
import { withTimeout } from '../base/time.ts'
import { vaultClearNative } from '../vault/index.ts'

const STEP_MS = 3000

/** What the last wipe could not end before its reload. False: the wiped record may still lie there and must not be read. */
export async function finishPendingWipe(): Promise<boolean> {
  if (device.get('zelna_wipe_sw') !== '1') return true
  const cleared = await withTimeout(vaultClearNative(), STEP_MS).catch(() => false)
  if (cleared) device.remove('zelna_wipe_sw')
  return cleared
}
