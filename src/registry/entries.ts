/** Entries as both sides make, sign and read them. */
import { bytesEq, gConcat, NOTHING } from '../base/bytes.ts'
import { ed25519Verify } from '../core/index.ts'
import { decode, encode, type Field } from '../wire/index.ts'
import {
  BODY, decodeWhole, ENTRY, OWNER_AUTH_SIZE, ownerAuth, writeEntry, type BodyOf,
} from '../wire/names/index.ts'
import { digest } from './hashes.ts'
import { keyHash, signAsOwner, type OwnerKey } from './keys.ts'

export type OwnedType = typeof ENTRY.claim | typeof ENTRY.alive | typeof ENTRY.certificate

export const entryStatement = (chain: Uint8Array, type: number, body: Uint8Array): Uint8Array => digest('sign', chain, Uint8Array.of(type), body)

export const writeBody = <T extends keyof typeof BODY>(type: T, value: BodyOf<T>): Uint8Array => encode(BODY[type] as Field<BodyOf<T>>, value)

/** `proof`: of the payment, where there is one. */
export function signEntry(chain: Uint8Array, type: OwnedType, body: Uint8Array, owner: OwnerKey, proof: Uint8Array = NOTHING): Uint8Array {
  return writeEntry({ type, body, auth: gConcat(signAsOwner(owner, entryStatement(chain, type, body)), proof) })
}

/** The key hash of whoever claims to have signed. Counts only where the signature was checked. */
export function ownerIn(auth: Uint8Array): Uint8Array {
  const { key, laterKeyHash } = decode(ownerAuth, auth)
  return keyHash(key, laterKeyHash)
}

/** The key hash of whoever signed, or nothing. */
export function signerOf(chain: Uint8Array, type: number, body: Uint8Array, auth: Uint8Array): Uint8Array | undefined {
  if (auth.length < OWNER_AUTH_SIZE) return undefined
  const { key, laterKeyHash, signature } = decodeWhole(ownerAuth, auth.subarray(0, OWNER_AUTH_SIZE))
  return ed25519Verify(key, signature, entryStatement(chain, type, body)) ? keyHash(key, laterKeyHash) : undefined
}

export const isSignedBy = (owner: Uint8Array, chain: Uint8Array, type: number, body: Uint8Array, auth: Uint8Array): boolean =>
  auth.length === OWNER_AUTH_SIZE && bytesEq(signerOf(chain, type, body, auth), owner)
