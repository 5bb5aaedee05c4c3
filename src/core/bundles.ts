/** Prekey bundles: the own ones kept healthy on the relays, and those of peers read and authenticated. */
import type { Bundle } from '../wire/bundles.ts'
import type { CoreResult } from './objects.ts'

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export interface BundleCheck extends CoreResult {
  /** 0 no bundle reply, 1 a bundle-info reply, 2 a bundle-fetch reply. */
  readonly kind: 0 | 1 | 2
  readonly present: boolean
  readonly verified: boolean
  readonly baseMatch: boolean
  readonly localGen: number
  readonly relayGen: number
  readonly needRotate: boolean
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
export interface MintResult extends CoreResult {
  readonly account: Uint8Array
  readonly minted: number
  readonly request: Uint8Array
}
export interface RotateResult extends CoreResult {
  readonly account: Uint8Array
  readonly changed: boolean
  readonly rotated: boolean
  readonly request: Uint8Array
}

/** For the sessions: a peer's bundle whose signatures hold and whose identity is the expected one, or an error. */
export function verifiedBundle(_bytes: Uint8Array, _identity: Uint8Array): Bundle {
  return unbuilt()
}

export function account_bundle(_account: Uint8Array): Uint8Array {
  return unbuilt()
}
export function bundle_info_check(_account: Uint8Array, _reply: Uint8Array): BundleCheck {
  return unbuilt()
}
export function peer_bundle_info(_reply: Uint8Array, _peerSign: Uint8Array): PeerBundleInfo {
  return unbuilt()
}
export function bundle_peer_pq(_bundle: Uint8Array, _expectedSign: Uint8Array): BundlePq {
  return unbuilt()
}
export function mint_otks(_account: Uint8Array, _count: number): MintResult {
  return unbuilt()
}
export function otk_count(_account: Uint8Array): number {
  return unbuilt()
}
export function rotate_spk_if_due(_account: Uint8Array, _nowMs: number): RotateResult {
  return unbuilt()
}
export function rotate_spk_force(_account: Uint8Array, _nowMs: number, _aboveGen: number): RotateResult {
  return unbuilt()
}
