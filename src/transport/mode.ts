/** Which network carries the traffic: a choice that only shells have, kept on this device. */
import { device } from '../base/device.ts'
import { shell } from '../base/shell.ts'
import type { NetTransport } from '../net/index.ts'

/** In the order of the buttons. */
export const NET_TRANSPORTS = ['auto', 'clearnet', 'ygg-only'] as const satisfies readonly NetTransport[]
const CHOSEN = 'zelna_net_transport'
/** Where older desktop shells kept it; they still look there. */
const OLD_DESKTOP = 'zelna_tui_transport'

let current: NetTransport | undefined

export const isTransport = (mode: unknown): mode is NetTransport => NET_TRANSPORTS.includes(mode as NetTransport)
const onDesktop = (): boolean => shell()?.platform === 'desktop'

export function netTransportStored(): NetTransport | undefined {
  const stored = device.get(CHOSEN)
  return isTransport(stored) ? stored : undefined
}

export function netTransportPersist(mode: NetTransport): NetTransport {
  current = mode
  device.set(CHOSEN, mode)
  if (onDesktop()) device.set(OLD_DESKTOP, mode === 'clearnet' ? 'classic' : 'ygg')
  return mode
}

/** On a phone nothing is settled before its engine has told its policy. */
export function chosenTransport(): NetTransport {
  current ??= netTransportStored()
  if (current) return current
  if (!onDesktop()) return 'auto'
  return netTransportPersist(device.get(OLD_DESKTOP) === 'classic' ? 'clearnet' : 'auto')
}
