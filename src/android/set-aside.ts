/** The one account that was set aside on this phone, as the device remembers it. Its vault lies in the shell. */
import { device } from '../base/device.ts'

const SET_ASIDE = 'zelna_ks_q'

export interface SetAside {
  /** The shell's stamp: names its folders and its device secret. */
  ts: number
  /** The binding of its vault; empty for an unbound one. */
  id: string
  kcv: string
  /** 1: it has no password, and its secret lies wrapped beside its record. */
  dev: 0 | 1
  /** Records of the device that belong to it. */
  side: Record<string, string>
  /** Where its files and its archive are. */
  gen: string
}

export function setAside(): SetAside | undefined {
  try {
    const found = JSON.parse(device.get(SET_ASIDE) ?? '') as SetAside
    return found.ts ? found : undefined
  } catch {
    return undefined
  }
}

export function noteSetAside(next: SetAside | undefined): void {
  if (next) device.put(SET_ASIDE, JSON.stringify(next))
  else device.remove(SET_ASIDE)
}
