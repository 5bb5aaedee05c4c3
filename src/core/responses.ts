/**
 * What relays answer. Most parsers are total: no bytes a relay can send make them fail, an answer of another kind reads
 * as false, as nothing, or as a kind of its own. An error is never read as absence.
 */
import { bytesEq, exactly, hex, NOTHING } from '../base/bytes.ts'
import { CAPABILITY, decodeResponse, encodeBundle, FETCH_SLOTS, MAX_PIECES, type Response, type ResponseOf } from '../wire/index.ts'
import { sha256, started } from './binding.ts'
import { result, type CoreResult } from './objects.ts'

/** Nothing for bytes that are no answer at all. */
function read(bytes: Uint8Array): Response | undefined {
  started()
  try {
    return decodeResponse(bytes)
  } catch {
    return undefined
  }
}

/** For the parsers that fail: the relay's own words when it refused. */
function expect<K extends Response['kind']>(kind: K, bytes: Uint8Array): ResponseOf<K> {
  const response = decodeResponse(bytes)
  if (response.kind === kind) return response as ResponseOf<K>
  throw new Error(`core: relay answered ${resp_error(bytes) ?? 'something else'}`)
}

export function resp_is_ok(bytes: Uint8Array): boolean {
  const response = read(bytes)
  return response?.kind === 'Ok' || (response?.kind === 'Mail' && response.mail.kind === 'Ok')
}

/** The relay's text, unchanged; for refused mail "mail error " and the code. */
export function resp_error(bytes: Uint8Array): string | undefined {
  const response = read(bytes)
  if (response?.kind === 'Error') return response.text
  if (response?.kind === 'Mail' && response.mail.kind === 'Refused') return `mail error ${response.mail.code}`
  return undefined
}

export function resp_count(bytes: Uint8Array): number | undefined {
  const response = read(bytes)
  return response?.kind === 'Count' ? response.count : undefined
}

/** Fails on a refusal: "busy" must not read as a peer without keys. */
export function resp_bundle(bytes: Uint8Array): Uint8Array | undefined {
  const { bundle } = expect('Bundle', bytes)
  return bundle && encodeBundle(bundle)
}

export interface EnvelopeList extends CoreResult {
  readonly len: number
  readonly is_empty: boolean
  get(i: number): Uint8Array | undefined
  /** Slots, one a byte, whose envelope found no room in this answer. */
  readonly deferred: Uint8Array
  /** Slots, one a byte, whose envelope is too big for this class of answers. */
  readonly held: Uint8Array
  /** -1 when the answer carries no piece. */
  readonly piece_slot: number
  readonly piece_idx: number
  readonly piece_n: number
  readonly piece_tag: string
  readonly piece_bytes: Uint8Array
}

const NO_PIECE = { slot: -1, index: 0, of: 0, tag: NOTHING, bytes: NOTHING }

export function resp_envelopes(bytes: Uint8Array): EnvelopeList {
  const { envelopes, deferred, held, piece } = expect('Envelopes', bytes)
  // More pieces than any envelope has would make the client look for them for ever: such a piece is not one.
  const sound = piece && piece.slot < FETCH_SLOTS && piece.index < piece.of && piece.of <= MAX_PIECES
  const part = sound ? piece : NO_PIECE
  return result<EnvelopeList>('EnvelopeList', {
    len: envelopes.length,
    is_empty: envelopes.length === 0,
    get: itemsOf(envelopes),
    deferred: deferred.slice(),
    held: held.slice(),
    piece_slot: part.slot,
    piece_idx: part.index,
    piece_n: part.of,
    piece_tag: hex(part.tag),
    piece_bytes: part.bytes.slice(),
  })
}

export interface FeedItemList extends CoreResult {
  readonly len: number
  readonly isEmpty: boolean
  get(i: number): Uint8Array | undefined
  /** The owner's head beacon came along. */
  readonly hasHead: boolean
  readonly headIndex: bigint
  /** Unix seconds. */
  readonly headTs: bigint
  readonly headSig: Uint8Array
  /** The owner ended the channel, and signed that. */
  readonly hasEnd: boolean
  readonly endEpoch: bigint
  readonly endSig: Uint8Array
}

/** A page of a channel. A refusal reads as an empty page. */
export function resp_feed_items(bytes: Uint8Array): FeedItemList {
  const response = decodeResponse(bytes)
  const { items, head, end } = response.kind === 'FeedItems' ? response : { items: [], head: undefined, end: undefined }
  return result<FeedItemList>('FeedItemList', {
    len: items.length,
    isEmpty: items.length === 0,
    get: itemsOf(items),
    hasHead: !!head,
    headIndex: BigInt(head?.index ?? 0),
    headTs: BigInt(head?.time ?? 0),
    headSig: head?.signature.slice() ?? NOTHING,
    hasEnd: !!end,
    endEpoch: BigInt(end?.epoch ?? 0),
    endSig: end?.signature.slice() ?? NOTHING,
  })
}

/** The caller's buffer may be reused at once, so the items are copied here and again at each read. */
function itemsOf(views: Uint8Array[]): (i: number) => Uint8Array | undefined {
  const items = views.map((view) => view.slice())
  return (i) => items[i]?.slice()
}

export interface ConduitEvent extends CoreResult {
  /** 8: a media frame of the peer. 9: the peer came or went. */
  readonly kind: 8 | 9
  readonly seq: number
  readonly payload: Uint8Array
  readonly peer_present: boolean
}

/** Reads a push: the bytes behind request id 0. */
export function resp_conduit(bytes: Uint8Array): ConduitEvent {
  const push = decodeResponse(bytes)
  if (push.kind === 'ConduitPush') {
    return result<ConduitEvent>('ConduitEvent', { kind: 8, seq: push.sequence, payload: push.frame.slice(), peer_present: true })
  }
  if (push.kind === 'ConduitState') {
    return result<ConduitEvent>('ConduitEvent', { kind: 9, seq: 0, payload: NOTHING, peer_present: push.peerPresent })
  }
  throw new Error('core: not a conduit push')
}

/** What a relay says of itself: for display and as a reason to look closer, never to decide on. */
export interface RelayVersion {
  ver: string
  build: string
  /** Exact below 2^53: ask `cap_release` and `cap_class` for those two. */
  caps: number
  cap_release: boolean
  cap_class: boolean
  rel_seq: number
  rel_epoch: number
  rel_id: string
  min_client: string
}

export function resp_version(bytes: Uint8Array): RelayVersion | undefined {
  const response = read(bytes)
  if (response?.kind !== 'Version') return undefined
  const { version, build, capabilities, release, minClient } = response
  return {
    ver: dotted(version),
    build: build ? hex(build) : '',
    caps: Number(capabilities),
    cap_release: (capabilities & CAPABILITY.releases) !== 0n,
    cap_class: (capabilities & CAPABILITY.answerClasses) !== 0n,
    rel_seq: release?.sequence ?? 0,
    rel_epoch: release?.epoch ?? 0,
    rel_id: release ? hex(release.id) : '',
    min_client: dotted(minClient),
  }
}

const dotted = (version: ResponseOf<'Version'>['version']): string =>
  version ? `${version.major}.${version.minor}.${version.patch}` : ''

export type ReleaseManifestReply =
  | { kind: 'manifest'; id: string; json: Uint8Array; sig: Uint8Array }
  | { kind: 'none' }
  | { kind: 'error'; error: string }
  | { kind: 'invalid' }

/** The literal bytes of the manifest, neither read nor verified here. */
export function resp_release_manifest(bytes: Uint8Array): ReleaseManifestReply {
  const response = read(bytes)
  if (response?.kind === 'Error') return { kind: 'error', error: response.text }
  if (response?.kind !== 'ReleaseManifest') return { kind: 'invalid' }
  const { manifest } = response
  if (!manifest) return { kind: 'none' }
  return {
    kind: 'manifest',
    id: hex(sha256(manifest.json).subarray(0, 16)),
    json: manifest.json.slice(),
    sig: manifest.signature.slice(),
  }
}

export type ReleaseChunkReply =
  | { kind: 'chunk'; data: Uint8Array }
  | { kind: 'lack' }
  | { kind: 'error'; error: string }
  | { kind: 'invalid' }

/** An answer about another file or chunk than the one asked for is "invalid". */
export function resp_release_chunk(bytes: Uint8Array, file: Uint8Array, idx: number): ReleaseChunkReply {
  exactly(file, 32, 'file')
  const response = read(bytes)
  if (response?.kind === 'Error') return { kind: 'error', error: response.text }
  if (response?.kind !== 'ReleaseChunk' || !bytesEq(response.file, file) || response.index !== idx) return { kind: 'invalid' }
  return response.data ? { kind: 'chunk', data: response.data.slice() } : { kind: 'lack' }
}
