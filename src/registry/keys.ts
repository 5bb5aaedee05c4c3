/** An owner's keys, all from one secret of the account: a restored device finds them again. */
import { u64be } from '../base/bytes.ts'
import { ed25519Public, ed25519Sign, hkdfSha256 } from '../core/index.ts'
import { ml_dsa65 } from '@noble/post-quantum/ml-dsa.js'
import { encode } from '../wire/index.ts'
import { ownerAuth } from '../wire/names/index.ts'
import { digest } from './hashes.ts'

/** Generations that are no owner's: what else a name needs keys for. */
export const LANE = 0x8000_0000
export const REQUESTS = 0xc000_0000

export interface OwnerKey {
  seed: Uint8Array
  key: Uint8Array
  /** Of the half that signs nothing yet, but is bound from the first day. */
  laterKeyHash: Uint8Array
  /** By which the registry names the owner. */
  hash: Uint8Array
}

export const keyHash = (key: Uint8Array, laterKeyHash: Uint8Array): Uint8Array => digest('pkh', key, laterKeyHash)

const u32 = (value: number): Uint8Array => u64be(value).subarray(4)

/** `index` counts the names of an account, `generation` the keys of one name. */
export const ownerSeed = (master: Uint8Array, index: number, generation: number): Uint8Array =>
  hkdfSha256(master, digest('owner'), [u32(index), u32(generation)], 32)

export function ownerKey(seed: Uint8Array): OwnerKey {
  const key = ed25519Public(seed)
  const laterSeed = hkdfSha256(seed, digest('later'), new Uint8Array(0), 32)
  const later = ml_dsa65.keygen(laterSeed)
  const laterKeyHash = digest('pq', later.publicKey)
  later.secretKey.fill(0)
  laterSeed.fill(0)
  return { seed, key, laterKeyHash, hash: keyHash(key, laterKeyHash) }
}

export function signAsOwner({ seed, key, laterKeyHash }: OwnerKey, statement: Uint8Array): Uint8Array {
  return encode(ownerAuth, { key, laterKeyHash, signature: ed25519Sign(seed, key, statement) })
}
