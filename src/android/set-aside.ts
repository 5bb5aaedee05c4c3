/** The accounts that were set aside on this phone, as the device remembers them. Their vaults lie in the shell. */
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

/** The newest first. Earlier versions knew of one. */
export function setAside(): SetAside[] {
  try {
    const found = JSON.parse(device.get(SET_ASIDE) ?? '[]') as SetAside | SetAside[]
    return (Array.isArray(found) ? found : [found]).filter(({ ts }) => ts)
  } catch {
    return []
  }
}

/** `next` joins them, and the one of this stamp leaves: none ever hides another. */
export function noteSetAside(next: SetAside | undefined, back?: number): void {
  const all = [...(next ? [next] : []), ...setAside().filter(({ ts }) => ts !== back)]
  if (all.length) device.put(SET_ASIDE, JSON.stringify(all))
  else device.remove(SET_ASIDE)
}
