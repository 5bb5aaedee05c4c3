/** Every answer and push of a relay. Number 0 stays unused, so that zeros never read as success. */
import { bundle, oneTimePool } from './bundles.ts'
import { added, bytes, count, decode, encode, fixed, flag, list, optional, record, u16, u32, u64, u8, utf8, variants, type ValueOf } from './codec.ts'
import { MAX_ENVELOPE } from './envelopes.ts'
import { FEED_PAGE_ITEMS, MAX_FEED_ITEM } from './feeds.ts'
import { mailAnswer } from './mail.ts'
import { FETCH_SLOTS, id, key } from './parts.ts'

/** The part of an envelope that rides an answer of the smallest poll class beside everything else in it. */
export const PIECE_LEN = 1920
/** More pieces than the largest envelope has are a lie, and would make a client list what it misses for ever. */
export const MAX_PIECES = Math.ceil(MAX_ENVELOPE / PIECE_LEN)

const slots = bytes(FETCH_SLOTS)
const version = record({ major: u32, minor: u32, patch: u32 })

const response = variants({
  Ok: [1, {}],
  Error: [2, { text: utf8(1024) }],
  Count: [3, { count }],
  Bundle: [4, { bundle: optional(bundle) }],
  /** `held`: slots whose envelope is too big for this answer's class; `deferred`: those that found no room in it. */
  Envelopes: [5, {
    envelopes: list(bytes(MAX_ENVELOPE), 1024),
    deferred: slots,
    held: slots,
    piece: optional(record({ slot: u8, index: u32, of: u32, tag: fixed(8), bytes: bytes(PIECE_LEN) })),
  }],
  FeedItems: [6, {
    items: list(bytes(MAX_FEED_ITEM), FEED_PAGE_ITEMS),
    head: optional(record({ index: count, time: count, signature: fixed(64) })),
    /** The owner's own request that ended the channel. */
    end: added(record({ epoch: count, signature: fixed(64) })),
  }],
  /** Pool, sequence and queued keys are the relay's word. */
  BundleInfo: [7, { base: optional(bundle), pool: u32, sequence: count, queued: oneTimePool }],
  ConduitPush: [8, { sequence: count, frame: bytes(272) }],
  ConduitState: [9, { peerPresent: flag }],
  Version: [10, {
    version: optional(version),
    build: optional(fixed(8)),
    capabilities: u64,
    release: optional(record({ sequence: count, epoch: count, id })),
    minClient: optional(version),
  }],
  /** Absent when the client has the current one. */
  ReleaseManifest: [11, { manifest: optional(record({ json: bytes(16_384), signature: bytes(1024) })) }],
  ReleaseChunk: [12, { file: key, index: u32, data: optional(bytes(65_024, 1)) }],
  Names: [13, { version: u8, type: u16, body: bytes(65_000) }],
  Stem: [14, { version: u8, type: u16, body: bytes(65_000) }],
  Mail: [15, { mail: mailAnswer }],
  /** A deposit into a watched box: its place in the watch request and the envelope's last bytes. */
  WatchHit: [16, { index: u16, tail: fixed(16) }],
  Link: [17, { body: bytes(65_000) }],
})
export type Response = ValueOf<typeof response>
export type ResponseOf<K extends Response['kind']> = Extract<Response, { kind: K }>

export const encodeResponse = (value: Response): Uint8Array => encode(response, value)
/** Throws `WireError` for anything but an answer; the zeros behind it are padding. */
export const decodeResponse = (from: Uint8Array): Response => decode(response, from)

/** Bits of a relay's `capabilities`. */
export const CAPABILITY = {
  releases: 1n << 0n,
  names: 1n << 1n,
  names2: 1n << 3n,
  /** Answers keep to the class asked for. */
  answerClasses: 1n << 4n,
  fetchAck: 1n << 6n,
  /** Mailboxes by cursor: files by mail. */
  readByPlace: 1n << 10n,
} as const

/** Refusals that clients tell apart, whole or by a word in them. */
export const REFUSAL = {
  /** Only for bytes that are no request: a client takes the relay for an old one. */
  badRequest: 'bad request',
  busy: 'busy',
  rateLimited: 'rate limited',
  anonymousOnly: 'anon only',
  identityOnly: 'identity only',
  writeToken: 'unknown write token',
  /** Followed by how much: `workRefusal`. */
  work: 'proof-of-work required',
  feedPurged: 'channel purged',
  /** Something else stands at this index, and stays. */
  feedTaken: 'channel index taken',
  feedFull: 'feed storage full',
  /** The token holds a slot already. */
  conduitFull: 'conduit slot full',
  /** The joiner came first, and tries again. */
  conduitMissing: 'no such conduit',
  noConduits: 'not yet supported',
  bridgeDown: 'bridge: no link',
  bridgeUnknown: 'bridge: unknown relay',
} as const

export const workRefusal = (bits: number): string => `${REFUSAL.work}: ${bits} bits`
/** How much work a refusal asks for; nothing when it is about something else. */
export function workAsked(refusal: string): number | undefined {
  const bits = new RegExp(`^${REFUSAL.work}: (\\d{1,2}) bits$`).exec(refusal)?.[1]
  return bits === undefined ? undefined : Number(bits)
}
