/** What the updater remembers on this device. A store that fails counts as empty. */
import { device } from '../base/device.ts'
import type { SwitchName, ValueName } from '../base/values.ts'

export const NUP_LS = {
  auto: 'zelna_nup_auto',
  snooze: 'zelna_nup_snooze',
  /** With the number of a release behind it. */
  jitter: 'zelna_nup_jitter_',
  lastauto: 'zelna_nup_lastauto',
  wifiwait: 'zelna_nup_wifiwait',
  /** The file that the person chose to fetch. */
  manual: 'zelna_nup_manual',
} as const
/** The version that was handed over to be installed. */
export const NUP_LS_PENDING = 'zelna_nup_pending'

function nupLsBool(key: SwitchName, otherwise: boolean): boolean {
  const held = device.get(key)
  return held === null ? otherwise : held === '1'
}
export const nupLsSetBool = (key: SwitchName, on: boolean): void => void device.turn(key, on)
export const nupLsNum = (key: ValueName): number => Number(device.get(key)) || 0
export const nupLsSetNum = (key: ValueName, value: number): void => void device.set(key, String(Math.trunc(value) || 0))

export const nupAutoOn = (): boolean => nupLsBool(NUP_LS.auto, true)
/** A number that was written as an unsigned one of 32 bits, however it arrived. */
export const u32 = (value = 0): number => value >>> 0
