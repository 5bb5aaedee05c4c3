/** Every key of an own name has a function of its own, so that none is ever used for another's purpose. */
import { LANE, ownerKey, ownerSeed, REQUESTS, type OwnerKey } from '../../registry/index.ts'
import type { KeptName } from './record.ts'

type Numbered = Pick<KeptName, 'key' | 'owner'>

/** Of the key that owns it now, or of the one after so many changes. */
const seedOf = (master: Uint8Array, { key, owner = [key, 0] }: Numbered, later = 0): Uint8Array => ownerSeed(master, owner[0], owner[1] + later)

/** Owns the name. Whoever takes it wipes its seed. */
export const keyOfOwner = (master: Uint8Array, name: Numbered): OwnerKey => ownerKey(seedOf(master, name))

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
export const nextOwner = (master: Uint8Array, name: Numbered): Uint8Array => asNext(master, name, ({ hash }) => hash)
export const asNext = <T>(master: Uint8Array, name: Numbered, work: (key: OwnerKey) => T): T => lend(ownerKey(seedOf(master, name, 1)), work)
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
