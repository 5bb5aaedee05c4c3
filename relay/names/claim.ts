/** Claims as relays read them from an entry. */
import { bytesEq } from '../../src/base/bytes.ts'
import { commitId, ownerIn } from '../../src/registry/index.ts'
import { ENTRY, readBody, readEntry, type ClaimBody } from '../../src/wire/names/index.ts'

export interface Claim {
  id: Uint8Array
  body: ClaimBody
  owner: Uint8Array
}

/** Raises for what is no claim. Whether its owner signed it is for `isSound` to say. */
export function readClaim(frame: Uint8Array): Claim {
  const { type, body: bytes, auth } = readEntry(frame)
  if (type !== ENTRY.claim) throw new TypeError('no claim')
  const body = readBody(ENTRY.claim, bytes)
  const owner = ownerIn(auth)
  return { id: commitId(body.name, owner), body, owner }
}

/** The claims among the entries of a block, with their frames. */
export function claimsIn(entries: readonly Uint8Array[]): (Claim & { frame: Uint8Array })[] {
  return entries.filter((frame) => frame[0] === ENTRY.claim).map((frame) => ({ ...readClaim(frame), frame }))
}

/** What leaders added: the keys of claims. */
export function keysIn(entries: readonly Uint8Array[]): { claim: Uint8Array; key: Uint8Array }[] {
  return entries.filter((frame) => frame[0] === ENTRY.key).map((frame) => readBody(ENTRY.key, readEntry(frame).body))
}

export const isClaim = (frame: Uint8Array, id: Uint8Array): boolean => frame[0] === ENTRY.claim && bytesEq(readClaim(frame).id, id)
