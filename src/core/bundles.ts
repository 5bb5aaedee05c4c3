/**
 * Prekey bundles read and authenticated. A relay is never trusted with one: the identity key signs the agreement key and
 * both prekeys with their generations, so a substituted or downgraded bundle does not verify.
 */
import { bytesEq, NOTHING } from '../base/bytes.ts'
import {
  agreementStatement, baseOf, decodeBundle, decodeResponse, encodeBundle, encodeRequest, prekeyStatement, signedPart,
  type Bundle, type Response,
} from '../wire/index.ts'
import { Account } from './accounts.ts'
import { ed25519Sign, ed25519Verify, kemPublic, started } from './binding.ts'
import { result, type CoreResult } from './objects.ts'

export interface BundleCheck extends CoreResult {
  /** 0 no bundle reply, 1 a bundle-info reply, 2 a bundle-fetch reply with one one-time prekey as a sample. */
  readonly kind: 0 | 1 | 2
  readonly present: boolean
  /** Signed by this account: only then may it drive a forced rotation. */
  readonly verified: boolean
  readonly baseMatch: boolean
  readonly localGen: number
  readonly relayGen: number
  /** The relay serves our own base at our generation or above with keys we do not hold. */
  readonly needRotate: boolean
  /** One-time prekeys queued at the relay that we do not hold: a first message built on one is lost. */
  readonly foreign: number
  readonly pool: number
  readonly seq: bigint
}
export interface PeerBundleInfo extends CoreResult {
  readonly kind: 0 | 1
  readonly present: boolean
  readonly verified: boolean
  readonly base: Uint8Array
  readonly gen: number
  readonly prekeyId: number
  readonly peerPq: Uint8Array
  readonly peerPqGen: number
  readonly pool: number
  readonly seq: bigint
}
export interface BundlePq extends CoreResult {
  readonly verified: boolean
  readonly peerPq: Uint8Array
  readonly peerPqGen: number
  readonly prekeyId: number
  readonly oneTimeId: number | undefined
}

/** What the account publishes of itself: always the same bytes for one generation. */
export function ownBase(account: Account): Bundle {
  const { id, publicKey, pqSeed } = account.current
  const prekeys = { prekeyId: id, prekey: publicKey, pq: { generation: id, key: kemPublic(pqSeed) } }
  return {
    identity: account.identity,
    agreement: account.agreement,
    agreementSignature: account.agreementSignature,
    ...prekeys,
    prekeySignature: ed25519Sign(account.identitySeed, account.identity, prekeyStatement(prekeys)),
  }
}

/** Publishes the base and the whole pool, signed together: nobody can lay foreign one-time keys beside our base. */
export function publishRequest(account: Account): Uint8Array {
  const request = {
    kind: 'PublishBundle', base: ownBase(account), oneTime: account.oneTimeKeys().map(({ id, publicKey }) => ({ id, key: publicKey })),
  } as const
  const signature = ed25519Sign(account.identitySeed, account.identity, signedPart(request))
  return encodeRequest({ ...request, signature })
}

/** Whether the bundle's own signatures hold. Says nothing about whose bundle was asked for. */
export function bundleHolds(bundle: Bundle): boolean {
  return ed25519Verify(bundle.identity, bundle.agreementSignature, agreementStatement(bundle))
    && ed25519Verify(bundle.identity, bundle.prekeySignature, prekeyStatement(bundle))
}

/** A peer's bundle whose signatures hold and whose identity is the expected one; anything else fails. */
export function verifiedBundle(bytes: Uint8Array, identity: Uint8Array): Bundle {
  const bundle = decodeBundle(bytes)
  if (!bytesEq(bundle.identity, identity)) throw new Error('core: the bundle belongs to another identity')
  if (!bundleHolds(bundle)) throw new Error('core: the bundle is not signed by its identity')
  return bundle
}

function verifies(bundle: Bundle | undefined, identity: Uint8Array): bundle is Bundle {
  return !!bundle && bytesEq(bundle.identity, identity) && bundleHolds(bundle)
}

function tryResponse(reply: Uint8Array): Response | undefined {
  try {
    return decodeResponse(reply)
  } catch {
    return undefined
  }
}

/** With the newest one-time prekey: the last one that a relay would hand out. */
export function account_bundle(account: Uint8Array): Uint8Array {
  const own = new Account(account)
  const newest = own.oneTimeKeys().at(-1)
  return encodeBundle({ ...ownBase(own), oneTime: newest && { id: newest.id, key: newest.publicKey } })
}

export function bundle_info_check(account: Uint8Array, reply: Uint8Array): BundleCheck {
  const own = new Account(account)
  const localGen = own.current.id
  const response = tryResponse(reply)
  const none = {
    kind: 0, present: false, verified: false, baseMatch: false, localGen, relayGen: 0, needRotate: false, foreign: 0, pool: 0, seq: 0n,
  } as const
  if (response?.kind !== 'BundleInfo' && response?.kind !== 'Bundle') return result<BundleCheck>('BundleCheck', none)

  const isInfo = response.kind === 'BundleInfo'
  const served = isInfo ? response.base : response.bundle
  const queued = isInfo ? response.queued : served?.oneTime ? [served.oneTime] : []
  const verified = verifies(served, own.identity)
  const relayGen = served ? Math.max(served.prekeyId, served.pq?.generation ?? 0) : 0
  const baseMatch = verified && bytesEq(encodeBundle(baseOf(served)), encodeBundle(ownBase(own)))
  return result<BundleCheck>('BundleCheck', {
    kind: isInfo ? 1 : 2,
    present: !!served,
    verified,
    baseMatch,
    localGen,
    relayGen,
    needRotate: verified && !baseMatch && relayGen >= localGen,
    foreign: queued.filter(({ id, key }) => {
      const held = own.oneTime(id)
      return !held || !bytesEq(held.publicKey, key)
    }).length,
    pool: isInfo ? response.pool : queued.length,
    seq: isInfo ? BigInt(response.sequence) : 0n,
  })
}

export function peer_bundle_info(reply: Uint8Array, peerSign: Uint8Array): PeerBundleInfo {
  started()
  const response = tryResponse(reply)
  const info = response?.kind === 'BundleInfo' ? response : undefined
  const base = info?.base
  const verified = verifies(base, peerSign)
  return result<PeerBundleInfo>('PeerBundleInfo', {
    kind: info ? 1 : 0,
    present: !!base,
    verified,
    base: verified ? encodeBundle(baseOf(base)) : NOTHING,
    gen: verified ? Math.max(base.prekeyId, base.pq?.generation ?? 0) : 0,
    prekeyId: verified ? base.prekeyId : 0,
    peerPq: verified && base.pq ? base.pq.key.slice() : NOTHING,
    peerPqGen: verified ? (base.pq?.generation ?? 0) : 0,
    pool: info?.pool ?? 0,
    seq: BigInt(info?.sequence ?? 0),
  })
}

export function bundle_peer_pq(bytes: Uint8Array, expectedSign: Uint8Array): BundlePq {
  started()
  let bundle: Bundle | undefined
  try {
    bundle = verifiedBundle(bytes, expectedSign)
  } catch {
    // Unreadable, forged or somebody else's: all the same to a caller who must not act on it.
  }
  return result<BundlePq>('BundlePq', {
    verified: !!bundle,
    peerPq: bundle?.pq?.key.slice() ?? NOTHING,
    peerPqGen: bundle?.pq?.generation ?? 0,
    prekeyId: bundle?.prekeyId ?? 0,
    oneTimeId: bundle?.oneTime?.id,
  })
}
