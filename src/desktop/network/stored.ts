/** The proxy that was last taken, sealed for this device: its text holds a login. */
import { b64dec, b64enc } from '../../base/base64.ts'
import { dec, enc } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { open_local, seal_local } from '../../core/index.ts'
import { keys } from '../../vault/index.ts'

const KEY = 'zelna_proxy_uri'
const SEALED = 'sealed:'
/** As this page last sealed or opened it. */
let known = ''

/** False when it can't be kept: it holds until the engine ends, and no longer. */
export function keepProxy(uri: string): boolean {
  known = uri
  const { deviceSecret } = keys
  if (!deviceSecret) return false
  return device.set(KEY, SEALED + b64enc(seal_local(deviceSecret, enc(uri))))
}
export function forgetProxy(): void {
  known = ''
  device.remove(KEY)
}
/** With a new password comes a new secret of the device, and the old one opens nothing any more. */
export function sealProxyAnew(): void {
  if (known && keptProxy() === null) keepProxy(known)
}

/** Empty when there is none; null when there is one that doesn't open. */
export function keptProxy(): string | null {
  const stored = device.get(KEY)?.trim() ?? ''
  if (!stored.startsWith(SEALED)) {
    // Older versions left it in the open.
    if (stored) keepProxy(stored)
    return stored
  }
  try {
    return (known = dec(open_local(keys.deviceSecret!, b64dec(stored.slice(SEALED.length)))))
  } catch {
    return null
  }
}
