/**
 * A claim hides its name until its place in the registry is final: the name lies in a box whose key is held in shares, one by
 * a relay of each operator. So nobody who carries or orders it can take the name first. Owner and K are part of every seal:
 * nobody can put another's shares into a claim of their own and have them opened.
 */
import { bytesEq, gConcat, hex } from '../base/bytes.ts'
import { aeadSeal, aeadTryOpen, hkdfSha256, randomBytes, sha256, x25519, x25519Public } from '../core/index.ts'
import { encode } from '../wire/index.ts'
import {
  box, decodeWhole, ENTRY, MAX_HOLDERS, ROW, type Box, type ClaimBody, type Row, type Share,
} from '../wire/names/index.ts'
import { signEntry, writeBody } from './entries.ts'
import { digest, rowId } from './hashes.ts'
import type { OwnerKey } from './keys.ts'
import { joinKey, splitKey } from './shares.ts'
import { stampKey, type Stamp } from './stamps.ts'

const NONCE = new Uint8Array(12)
const NONE = new Uint8Array(32)

export const hiddenName = ({ index, tier, sigma }: Pick<Box, 'index' | 'tier' | 'sigma'>): Uint8Array =>
  digest('claim', index, Uint8Array.of(tier), sigma)
export const commitId = (name: Uint8Array, owner: Uint8Array): Uint8Array => digest('commit', name, owner)

/** The places in the table of those who hold shares: one relay of each operator, drawn by chance. */
export function drawHolders(rows: readonly Row[], chance: () => number): number[] {
  const byOperator = new Map<string, number[]>()
  rows.forEach(({ weight, flags, operator }, i) => {
    if (weight > 0 && !(flags & ROW.inactive)) byOperator.set(hex(operator), [...(byOperator.get(hex(operator)) ?? []), i])
  })
  const drawn = [...byOperator.values()].map((places) => places[Math.floor(chance() * places.length)]!)
  while (drawn.length > MAX_HOLDERS) drawn.splice(Math.floor(chance() * drawn.length), 1)
  return drawn.sort((a, b) => a - b)
}
export const needed = (holders: number): number => Math.floor(holders / 2) + 1

export interface Claim extends Box {
  owner: OwnerKey
  /** The first profile, which is published with the name. */
  record: Uint8Array
  payment?: { body: Uint8Array; proof: Uint8Array; refund: Uint8Array }
}

/** Sealed, and waiting for its work. */
export interface SealedClaim {
  /** What the work is done over. */
  readonly stampKey: Uint8Array
  readonly id: Uint8Array
  /** What is pushed to receivers: the signed claim and the sealed record. */
  finish(chain: Uint8Array, stamp: Stamp): Uint8Array
}

export function sealClaim(claim: Claim, table: { week: number; rows: readonly Row[] }, holders: readonly number[]): SealedClaim {
  const { owner, record, payment } = claim
  const name = hiddenName(claim)
  const key = randomBytes(32)
  const ephemeral = randomBytes(32)
  const keyHash = digest('box', key)
  const bound = gConcat(owner.hash, name, keyHash)
  const sealedRecord = aeadSeal(digest('record', key), NONCE, record)
  const shares = splitKey(key, needed(holders.length), holders.length).map((share, i): Share => {
    const row = holders[i]!
    const sealed = aeadSeal(shareKey(x25519(ephemeral, table.rows[row]!.key), bound, table.rows[row]!), NONCE, share)
    const check = shareCheck(share)
    share.fill(0)
    return { row, sealed, check }
  })
  const body: ClaimBody = {
    week: table.week, name, keyHash, recordHash: sealedHash(sealedRecord), refund: payment?.refund ?? NONE,
    holders: { need: needed(holders.length), ephemeral: x25519Public(ephemeral), shares },
    box: aeadSeal(key, NONCE, encode(box, claim), gConcat(owner.hash, name)),
    payment: payment?.body ?? new Uint8Array(0), stamp: { height: 0, number: 0 },
  }
  ephemeral.fill(0)
  key.fill(0)
  return {
    stampKey: stampKey(ENTRY.claim, writeBody(ENTRY.claim, body), owner.hash),
    id: commitId(name, owner.hash),
    finish: (chain, stamp) =>
      gConcat(signEntry(chain, ENTRY.claim, writeBody(ENTRY.claim, { ...body, stamp }), owner, payment?.proof), sealedRecord),
  }
}

export const sealedHash = (sealed: Uint8Array): Uint8Array => sha256(sealed)
const shareCheck = (share: Uint8Array): Uint8Array => digest('share', share).subarray(0, 16)
const shareKey = (shared: Uint8Array, bound: Uint8Array, row: Row): Uint8Array =>
  hkdfSha256(shared, digest('share/key'), [bound, rowId(row)], 32)

// At the relays

const boundTo = (body: ClaimBody, owner: Uint8Array): Uint8Array => gConcat(owner, body.name, body.keyHash)

/** A holder's own share. Nothing for one that was sealed for somebody else, or into another claim. */
export function openShare(secret: Uint8Array, row: Row, place: number, body: ClaimBody, owner: Uint8Array): Uint8Array | undefined {
  const own = body.holders.shares[place]
  if (!own) return undefined
  try {
    const share = aeadTryOpen(shareKey(x25519(secret, body.holders.ephemeral), boundTo(body, owner), row), NONCE, own.sealed)
    return share && isShare(body, place, share) ? share : undefined
  } catch {
    return undefined // An ephemeral key of small order.
  }
}

export const isShare = (body: ClaimBody, place: number, share: Uint8Array): boolean =>
  bytesEq(body.holders.shares[place]?.check, shareCheck(share))

/** From enough good shares, by their places in the claim. Nothing when they were made not to fit: then nobody has the key. */
export function keyFrom(body: ClaimBody, shares: ReadonlyMap<number, Uint8Array>): Uint8Array | undefined {
  if (shares.size < body.holders.need) return undefined
  const key = joinKey(new Map([...shares].slice(0, body.holders.need)))
  return isKey(body, key) ? key : undefined
}
export const isKey = (body: ClaimBody, key: Uint8Array): boolean => bytesEq(digest('box', key), body.keyHash)

export function openBox(body: ClaimBody, key: Uint8Array, owner: Uint8Array): Box | undefined {
  const opened = aeadTryOpen(key, NONCE, body.box, gConcat(owner, body.name))
  try {
    const content = opened && decodeWhole(box, opened)
    return content && bytesEq(hiddenName(content), body.name) ? content : undefined
  } catch {
    return undefined
  }
}

export const openRecord = (sealed: Uint8Array, key: Uint8Array): Uint8Array | undefined => aeadTryOpen(digest('record', key), NONCE, sealed)
