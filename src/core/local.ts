/** Sealing of what stays on this device, and the keys that come from something a person types. */
import { enc } from '../base/bytes.ts'
import { deriveArgon2id } from './argon2.ts'
import { aeadOpen, aeadSeal, argon2idInPlace, NONCE_LENGTH, randomBytes, sha256, started, TAG_LENGTH } from './binding.ts'
import { LABELS } from './labels.ts'

/** Bound into every local blob. Another value would open none of those that exist. */
const LOCAL = enc('Vwjmw/c4/Lzlur')

/** Nonce, ciphertext, tag: always 28 bytes longer than the data. The nonce is new each time, so one key may seal often. */
export function seal_local(key: Uint8Array, data: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_LENGTH)
  const sealed = aeadSeal(key, nonce, data, LOCAL)
  const blob = new Uint8Array(NONCE_LENGTH + sealed.length)
  blob.set(nonce)
  blob.set(sealed, NONCE_LENGTH)
  return blob
}

/** Fails when the key is not the one that sealed the blob: this is how a typed password is tested. */
export function open_local(key: Uint8Array, blob: Uint8Array): Uint8Array {
  if (blob.length < NONCE_LENGTH + TAG_LENGTH) throw new Error('core: too short for a local blob')
  return aeadOpen(key, blob.subarray(0, NONCE_LENGTH), blob.subarray(NONCE_LENGTH), LOCAL)
}

const LEGACY = { memoryKiB: 19 * 1024, passes: 2, lanes: 1 }
const MOST_MEMORY_KIB = 2 ** 20

/** A file names its own costs: beyond these bounds it could freeze the device or ask for more memory than there is. */
function refuseExcess(memoryKiB: number, passes: number, lanes: number): void {
  const within = (value: number, least: number, most: number) => Number.isInteger(value) && value >= least && value <= most
  if (
    !within(passes, 1, 4) || !within(lanes, 1, 8) || !within(memoryKiB, 8 * lanes, MOST_MEMORY_KIB)
    || memoryKiB * passes > MOST_MEMORY_KIB
  ) throw new RangeError('core: derivation parameters out of bounds')
}

let endsSoon = false
/** For a thread that is ended after heavy derivations: they run faster in memory that only its end gives back. */
export function deriveInPlace(): void {
  endsSoon = true
}

function derive(passphrase: string, salt: Uint8Array, costs: typeof LEGACY): Uint8Array {
  started()
  const password = enc(passphrase)
  try {
    const inPlace = endsSoon && costs.lanes === 1 && salt.length === 16
    return (inPlace && argon2idInPlace(password, salt, costs.memoryKiB, costs.passes)) || deriveArgon2id({ password, salt, ...costs })
  } finally {
    password.fill(0)
  }
}

/** For records without a derivation marker. */
export function argon2_derive(passphrase: string, salt: Uint8Array): Uint8Array {
  return derive(passphrase, salt, LEGACY)
}

export function argon2_derive_ex(
  passphrase: string, salt: Uint8Array, memoryKiB: number, passes: number, lanes: number,
): Uint8Array {
  refuseExcess(memoryKiB, passes, lanes)
  return derive(passphrase, salt, { memoryKiB, passes, lanes })
}

/** The same key on both sides of a conversation: the salt comes from both identity keys, whatever their order. */
export function psk_key(passphrase: string, a: Uint8Array, b: Uint8Array): Uint8Array {
  return derive(passphrase, sha256(LABELS.pskSalt, ...ordered(a, b)).subarray(0, 16), LEGACY)
}

/** Two keys in the order of their bytes: both sides compute the same from them. */
export function ordered(a: Uint8Array, b: Uint8Array): [Uint8Array, Uint8Array] {
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return a[i]! < b[i]! ? [a, b] : [b, a]
  return [a, b]
}
