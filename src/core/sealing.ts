/** Sealing of what stays on this device, and the keys that come from something a person types. */
import { sha256 as hash } from './binding.ts'

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export function seal_local(_key: Uint8Array, _data: Uint8Array): Uint8Array {
  return unbuilt()
}
export function open_local(_key: Uint8Array, _blob: Uint8Array): Uint8Array {
  return unbuilt()
}
export function argon2_derive(_passphrase: string, _salt: Uint8Array): Uint8Array {
  return unbuilt()
}
export function argon2_derive_ex(
  _passphrase: string, _salt: Uint8Array, _memoryKiB: number, _passes: number, _lanes: number,
): Uint8Array {
  return unbuilt()
}
export function psk_key(_passphrase: string, _a: Uint8Array, _b: Uint8Array): Uint8Array {
  return unbuilt()
}
/** One byte string: the binding's own takes parts and must not leak through this door. */
export const sha256 = (data: Uint8Array): Uint8Array => hash(data)
