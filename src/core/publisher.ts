/**
 * Documents of the publisher: the list of backup relays and the release manifest. They come over ways that nobody trusts;
 * only their signatures under keys that are part of this build make them true.
 */
import { dec, unhex } from '../base/bytes.ts'
import { ed25519Verify, SIGNATURE_LENGTH, started } from './binding.ts'
import { LABELS } from './labels.ts'

/** Set by the build: 64 hex digits each. A build without a publisher believes no list and no manifest. */
declare const __PUBLISHER_KEYS__: { relayList?: string; release?: string } | undefined
const keys = typeof __PUBLISHER_KEYS__ === 'undefined' ? {} : __PUBLISHER_KEYS__

/** No signature verifies under a key of zeros. */
const keyOf = (text: string | undefined): Uint8Array => (text ? unhex(text) : new Uint8Array(32))
const RELAY_LIST_PUB = keyOf(keys.relayList)
/** The client hands its copy in; the core refuses every other key, so nobody can check signatures of his own with it. */
export const RELEASE_SIGN_PUB = keyOf(keys.release)

export interface RelayList {
  version: number
  issued_at: number
  /** As signed: the caller skips entries that it cannot use. */
  relays: { addr: string; key: string }[]
}
export interface ReleaseManifest {
  v: number
  seq: number
  /** "x.y.z" */
  product: string
  created: unknown
  algo: string
  hash: unknown
  /** Path to "sha384-" and the base64 digest of the file. */
  assets: Record<string, string>
  /** Checkpoint of the name registry, lower-case hex. */
  ckpt?: { point: string; header: string; table: string }
}

type Json = Record<string, unknown>
const isObject = (value: unknown): value is Json => typeof value === 'object' && value !== null && !Array.isArray(value)
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

function parse(bytes: Uint8Array): Json {
  const value: unknown = JSON.parse(dec(bytes))
  if (!isObject(value)) throw new Error('core: a signed document that is no object')
  return value
}

export const verify_relay_list = (artifact: Uint8Array): RelayList => readRelayList(artifact, RELAY_LIST_PUB)

/** The artefact is a JSON text and, in its last 64 bytes, the signature over label and text. */
export function readRelayList(artifact: Uint8Array, publisher: Uint8Array): RelayList {
  started()
  if (artifact.length <= SIGNATURE_LENGTH) throw new Error('core: no signed relay list')
  const body = artifact.subarray(0, -SIGNATURE_LENGTH)
  if (!ed25519Verify(publisher, artifact.subarray(-SIGNATURE_LENGTH), LABELS.relayList, body)) {
    throw new Error('core: the relay list is not signed by the publisher')
  }
  const { version, issued_at, relays } = parse(body)
  if (!isNumber(version) || !isNumber(issued_at) || !Array.isArray(relays)) throw new Error('core: a malformed relay list')
  return { version, issued_at, relays: relays.filter(isObject) as RelayList['relays'] }
}

export function verify_release_manifest(signPub: Uint8Array, json: Uint8Array, signature: Uint8Array): ReleaseManifest {
  return readReleaseManifest(signPub, json, signature, RELEASE_SIGN_PUB)
}

export function readReleaseManifest(signPub: Uint8Array, json: Uint8Array, signature: Uint8Array, publisher: Uint8Array): ReleaseManifest {
  started()
  if (signPub.length !== 32 || !signPub.every((byte, i) => publisher[i] === byte)) throw new Error('core: not the release key of this build')
  if (!ed25519Verify(publisher, signature, json)) throw new Error('core: the release manifest is not signed by the publisher')
  const manifest = parse(json)
  const { seq, product, assets, ckpt } = manifest
  const isText = (value: unknown) => typeof value === 'string'
  if (
    !isNumber(seq) || !isText(product) || !isObject(assets) || !Object.values(assets).every(isText)
    || (ckpt !== undefined && !(isObject(ckpt) && [ckpt.point, ckpt.header, ckpt.table].every(isText)))
  ) throw new Error('core: a malformed release manifest')
  return manifest as unknown as ReleaseManifest
}
