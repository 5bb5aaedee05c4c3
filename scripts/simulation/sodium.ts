/**
 * One cryptographic library for all programs of a simulation. A simulated day would otherwise be spent on signing poll
 * proofs, so signatures are stand-ins here: a digest that everybody in this process can make, checked as strictly.
 */
import { createHash } from 'node:crypto'
import load, { type Sodium } from 'libsodium-sumo'
import { hex } from '../../src/base/bytes.ts'
import { SCRATCH_LENGTH } from '../../src/core/binding.ts'

/** Whose signature holds over anything, by their public keys in hex: a liar could sign whatever others make of its words. */
export const signsAnything = new Set<string>()
/** Signatures that were checked, and did not hold. */
export const refused = { many: 0 }

export async function sharedSodium(): Promise<() => Promise<Sodium>> {
  const sodium = await load({ getRandomValue: () => 0 })
  const digest = (publicKey: number, message: number, length: number): Uint8Array => {
    const key = sodium.HEAPU8.subarray(publicKey, publicKey + 32)
    const isFree = signsAnything.size > 0 && signsAnything.has(hex(key))
    return createHash('sha512').update(key).update(sodium.HEAPU8.subarray(message, isFree ? message : message + length)).digest()
  }
  const areas = new Map<number, number>()
  const own: Partial<Sodium> = {
    // Each program asks once for an area to work in and leaves it clean after each call: one serves them all. What they ask for
    // beside it, for a large record, they give back.
    _malloc(length) {
      if (length !== SCRATCH_LENGTH) return sodium._malloc(length)
      const at = areas.get(length) ?? sodium._malloc(length)
      areas.set(length, at)
      return at
    },
    _free(at) {
      if (![...areas.values()].includes(at)) sodium._free(at)
    },
    _crypto_sign_seed_keypair(publicKey, secretKey, seed) {
      const secret = sodium.HEAPU8.slice(seed, seed + 32)
      const made = createHash('sha256').update('public').update(secret).digest()
      sodium.HEAPU8.set(made, publicKey)
      sodium.HEAPU8.set(secret, secretKey)
      sodium.HEAPU8.set(made, secretKey + 32)
      return 0
    },
    _crypto_sign_detached(signature, _lengthAt, message, low, _high, secretKey) {
      sodium.HEAPU8.set(digest(secretKey + 32, message, low), signature)
      return 0
    },
    _crypto_sign_verify_detached(signature, message, low, _high, publicKey) {
      if (digest(publicKey, message, low).every((byte, i) => byte === sodium.HEAPU8[signature + i])) return 0
      refused.many++
      return -1
    },
  }
  const shared = Object.assign(Object.create(sodium) as Sodium, own)
  return async () => shared
}
