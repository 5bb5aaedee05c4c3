/** Every key of an own name has a function of its own, so that none is ever used for another's purpose. */
import { LANE, ownerKey, ownerSeed, REQUESTS, type OwnerKey } from '../../registry/index.ts'
import type { KeptName } from './record.ts'

type Numbered = Pick<KeptName, 'key'>

/** Owns the name. Whoever takes it wipes its seed. */
export const keyOfOwner = (master: Uint8Array, { key }: Numbered): OwnerKey => ownerKey(ownerSeed(master, key, 0))

/** Lends a key for synchronous work, and wipes its secret behind it. */
function lend<T>(key: OwnerKey, work: (key: OwnerKey) => T): T {
  try {
    return work(key)
  } finally {
    key.seed.fill(0)
  }
}
export const asOwner = <T>(master: Uint8Array, name: Numbered, work: (key: OwnerKey) => T): T => lend(keyOfOwner(master, name), work)
/** The hash of the key that would own the name after a change of keys. */
export const nextOwner = (master: Uint8Array, { key }: Numbered): Uint8Array => lend(ownerKey(ownerSeed(master, key, 1)), ({ hash }) => hash)
/** Writes its profile. */
export const asWriter = <T>(master: Uint8Array, { key }: Numbered, work: (key: OwnerKey) => T): T =>
  lend(ownerKey(ownerSeed(master, key, LANE)), work)
/** Opens what strangers write to it. Each epoch has another. */
export function asHost<T>(master: Uint8Array, { key }: Numbered, epoch: number, work: (seed: Uint8Array) => T): T {
  const seed = ownerSeed(master, key, REQUESTS + epoch)
  try {
    return work(seed)
  } finally {
    seed.fill(0)
  }
}
