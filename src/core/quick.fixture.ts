import { argon2_derive_ex, deriveInPlace } from './local.ts'

/**
 * The real derivation with a thousandth of its memory, for tests of what stands on it: what they say holds for any. In memory of its own
 * each would take 65 MB all the same, which costs far more than the key.
 */
export function quickDerivation(passphrase: string, salt: Uint8Array): Uint8Array {
  deriveInPlace()
  return argon2_derive_ex(passphrase, salt, 256, 1, 1)
}
