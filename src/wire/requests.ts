/**
 * Every request a client may send to a relay: its number, then its fields in their order. The relay reads with the same
 * table that the core writes with.
 */
import { exactly } from '../base/bytes.ts'
import { bundle, oneTimePool } from './bundles.ts'
import { bytes, count, decode, encode, fixed, flag, list, optional, record, u16, u32, u8, variants, type Field, type ValueOf } from './codec.ts'
import { BOX_SIZE, MAX_ENVELOPE } from './envelopes.ts'
import { FEED_ITEM_LEAST, MAX_FEED_ITEM } from './feeds.ts'
import { mailRequest } from './mail.ts'
import { FETCH_SLOTS, fetchEntries, id, key, signature } from './parts.ts'
import { statement } from './statements.ts'

/** Begins with the id of its mailbox or queue, so no request names that a second time. */
const envelope = bytes(MAX_ENVELOPE, BOX_SIZE + 1)
const padTo = optional(u32)

/** Two plain bytes, little-endian: the acknowledging form of a request differs from the plain one by nothing else. */
const receivedUpTo: Field<number> = {
  least: 2,
  write(to, value) {
    to.byte(value & 0xff)
    to.byte((value >> 8) & 0xff)
  },
  read: (from) => from.byte() + from.byte() * 256,
}

const fetchQueue = { id, key, signature, padTo }
const fetchManyProof = { entries: fetchEntries(FETCH_SLOTS), padTo }
const callAttach = { conduit: id, token: id, otherTokenHash: id, work: optional(count) }
/** The name service numbers and reads what it carries. */
const names = { version: u8, type: u16, body: bytes(65_000) }

const request = variants({
  /** An anonymous connection is refused everything that names an account. */
  Hello: [0, { anonymous: flag }],
  PublishBundle: [1, { base: bundle, oneTime: oneTimePool, signature }],
  FetchBundle: [2, { account: key }],
  PrekeyCount: [3, { account: key }],
  /** Into a session mailbox of the first form. `days` 0 marks cover: taken and dropped, like what goes to an inbox. */
  Deposit: [4, { inbox: flag, days: u16, envelope }],
  FetchInbox: [5, { account: key, signature, padTo }],
  RegisterQueue: [6, { id, key, token: id, requireWork: flag, signature }],
  DeleteQueue: [7, { id, key, signature }],
  DepositQueue: [8, { token: id, work: optional(count), envelope }],
  FetchQueue: [9, fetchQueue],
  RegisterWake: [10, { id, key, tag: id, signature }],
  /** `work` was found when the channel was made. `head` renews the owner's beacon; relays pass items on without it. */
  DepositFeed: [11, {
    key, work: count, head: optional(record({ time: count, signature: fixed(64) })), item: bytes(MAX_FEED_ITEM, FEED_ITEM_LEAST),
  }],
  FetchFeed: [12, { feed: id, since: count, most: u32 }],
  FeedBeacon: [13, { feed: id, epoch: u32, token: id }],
  FeedStats: [14, { feed: id }],
  PurgeFeed: [15, { key, epoch: count, signature }],
  /** Signed when an account asks for itself: only then the one-time keys in its pool are named. */
  BundleInfo: [16, { account: key, signature: optional(signature) }],
  ReplaceOneTime: [17, { account: key, sequence: count, oneTime: oneTimePool, signature }],
  CallAttach: [18, callAttach],
  CallFrame: [19, { sequence: count, frame: bytes(272) }],
  CallClose: [20, { conduit: id }],
  /** Without proofs, for mailboxes whose ids only two people can know. */
  FetchMany: [21, { ids: list(id, 64) }],
  FetchManyProof: [22, fetchManyProof],
  Version: [23, { version: record({ major: u32, minor: u32, patch: u32 }), platform: u8 }],
  ReleaseManifest: [24, { have: id }],
  ReleaseChunk: [25, { file: key, index: u32 }],
  /** Boxes to ring for. `queue` tells a delivery queue from a session mailbox. */
  Watch: [28, { entries: list(record({ queue: flag, key, signature: fixed(64) }), 640) }],
  CallBridge: [29, { ...callAttach, peerRelay: fixed(8) }],
  Names: [30, names],
  Stem: [31, names],
  /** Fetches of a client that says which answers have arrived, so that the relay may let go of what they carried. */
  FetchManyProofAck: [32, { receivedUpTo, ...fetchManyProof }],
  FetchQueueAck: [33, { receivedUpTo, ...fetchQueue }],
  Mail: [34, { mail: mailRequest }],
  /** From another relay; they read it by a table of their own. */
  Link: [40, { body: bytes(65_000) }],
})
export type Request = ValueOf<typeof request>
export type RequestOf<K extends Request['kind']> = Extract<Request, { kind: K }>

export const encodeRequest = (value: Request): Uint8Array => encode(request, value)
/** Throws `WireError` for anything but a request; the zeros behind it are padding. */
export const decodeRequest = (from: Uint8Array): Request => decode(request, from)

type Signed = Extract<Request, { signature?: Uint8Array }>
type Unsigned<R> = R extends Signed ? Omit<R, 'signature'> : never
export type SignedRequest = Unsigned<Signed>

/**
 * What the signature of a request covers. `relay` is the static key of the relay it is for: most requests are bound to
 * it, and the three that hold anywhere ignore it.
 */
export function signedPart(r: SignedRequest, relay?: Uint8Array): Uint8Array {
  switch (r.kind) {
    case 'PublishBundle': return statement(r.kind, encode(bundle, r.base), encode(oneTimePool, r.oneTime))
    case 'BundleInfo': return statement(r.kind, r.account)
    case 'PurgeFeed': return statement(r.kind, r.key, encode(count, r.epoch))
  }
  const bound = exactly(relay ?? new Uint8Array(0), 32, 'relay key')
  switch (r.kind) {
    case 'ReplaceOneTime': return statement(r.kind, r.account, encode(count, r.sequence), encode(oneTimePool, r.oneTime), bound)
    case 'RegisterQueue': return statement(r.kind, r.id, r.token, encode(flag, r.requireWork), bound)
    case 'RegisterWake': return statement(r.kind, r.id, r.tag, bound)
    case 'DeleteQueue': return statement(r.kind, r.id, bound)
    case 'FetchQueue':
    case 'FetchQueueAck': return statement('FetchQueue', r.id, bound)
    case 'FetchInbox': return statement(r.kind, r.account, bound)
    default: return r satisfies never
  }
}

/** What the proof of one mailbox in a poll covers: the same in every poll, so it is made and checked once. */
export const fetchStatement = (mailbox: Uint8Array, relay: Uint8Array): Uint8Array => statement('FetchMailbox', mailbox, relay)
export const watchStatement = (queue: boolean, key: Uint8Array, relay: Uint8Array): Uint8Array =>
  statement('Watch', encode(flag, queue), key, relay)
