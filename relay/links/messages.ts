/** What linked relays say to each other, inside the one request and the one answer that all of it travels in. */
import { added, bytes, count, decode, encode, fixed, flag, list, optional, record, u16, u8, variants, type ValueOf } from '../../src/wire/index.ts'

/** So much of a request or an answer may be its content. */
export const MAX_BODY = 65_000
/** References that one request names at most. */
export const MAX_WANTED = 64
const MAX_PARCEL = 60_200
const MAX_ANNOUNCED = 2000
export const MAX_FOLLOWED = 4000
/** Of those whose owners read them there: each with what its owner signed. */
export const MAX_OWNED = 400

const id = fixed(16)
const key = fixed(32)

/** Kinds of things that are passed on. The number of each is its place here. */
export const KINDS = [
  'envelope', 'acknowledgement', 'letter', 'registration', 'deletion', 'item', 'purge', 'base', 'hold', 'chunk', 'record', 'request', 'drain',
] as const
export type Kind = (typeof KINDS)[number]
/** Of these nothing is kept that could be announced a second time. */
export const PASSING: ReadonlySet<Kind> = new Set<Kind>(['acknowledgement', 'registration', 'hold', 'drain'])

/** What is announced apart, so that no text waits for a file, and no account tells of its queues. */
export const OUTBOXES = ['mail', 'files', 'feeds', 'accounts', 'names'] as const
/** Relays of older builds know no more, and take no longer list. */
const FIRST_OUTBOXES = 4
export type OutboxName = (typeof OUTBOXES)[number]

const announced = record({ kind: u8, box: id, id, bytes: optional(bytes(4096)) })
export type AnnouncedLine = ValueOf<typeof announced>

const owner = record({ key, token: id, requireWork: flag, signature: fixed(64) })
/**
 * How the owner of a queue registered it at the relay that he reads it at. Never what he fetches with: whoever had that could empty the
 * queue there.
 */
export type Owner = ValueOf<typeof owner>

const message = variants({
  /** The first: who calls. The answer is a number to sign. */
  Hello: [1, { key }],
  /** That the caller has the secret half, and which stores it works with: new ones are empty. */
  Prove: [2, { proof: key, stores: list(id, FIRST_OUTBOXES), names: added(id) }],
  /** What is new for the caller. `done`: all that the last answer announced is kept, but for `later`, which found no room yet. */
  News: [3, { outbox: u8, done: flag, later: added(list(u16, MAX_ANNOUNCED)) }],
  Want: [4, { outbox: u8, what: u8, references: list(record({ box: id, id }), MAX_WANTED) }],
  /** Never answered: there are news. */
  Knock: [5, {}],
  /**
   * Somebody reads these boxes at the caller's. `owners`: how each of them was registered there, signed for the caller. Relays of an older
   * build take its word for it, `isOwner`.
   */
  Follow: [6, { outbox: u8, boxes: list(id, MAX_FOLLOWED), isOwner: added(flag), owners: added(list(owner, MAX_OWNED)) }],
  /** The base of an account, for somebody who wants to write to it now. */
  Find: [7, { account: key }],
  /** Whether a token opens a delivery queue without work. */
  Vouch: [8, { queue: id, tokenHash: id }],
  /** One side of a bridged call came or left. */
  Slot: [9, { conduit: id, isTaken: flag }],
  /** Never answered. */
  Frame: [10, { conduit: id, sequence: count, frame: bytes(272) }],

  // For the registry of names. None is answered on its line, where whatever is slow would stand before a call.
  /** A sealed cell for the relay that this goes to. */
  Stem: [11, { number: count, cell: bytes(17_408) }],
  Names: [12, { number: count, body: bytes(MAX_BODY - 16) }],
  /** The answer to one of these two, by its number. */
  Back: [13, { number: count, body: bytes(MAX_BODY - 16) }],
})
export type Message = ValueOf<typeof message>
export type RegistryWord = Extract<Message, { kind: 'Stem' | 'Names' | 'Back' }>

const reply = variants({
  /** To `Prove` also what the relay knows: words for the registry of names, at which one of an older build would hang up, and `later`. */
  Done: [1, { knowsNames: added(flag), knowsLater: added(flag) }],
  Refused: [2, {}],
  Nonce: [3, { nonce: key }],
  News: [4, { announced: list(announced, MAX_ANNOUNCED) }],
  /** In the order asked, as many as fit; empty for what is gone. */
  Parcels: [5, { parcels: list(bytes(MAX_PARCEL), MAX_WANTED) }],
  Found: [6, { base: optional(bytes(4096)) }],
  /**
   * `deletion`: the owner's own word that he gave the queue up. `filled`: the token is his, and so many hundredths are taken of the
   * room for letters that come from other relays. Where it is given, an empty deletion stands before it.
   */
  Vouched: [7, { holds: flag, deletion: added(bytes(4096)), filled: added(u8) }],
  Slot: [8, { isTaken: flag }],
})
export type Reply = ValueOf<typeof reply>

export const writeMessage = (value: Message): Uint8Array => encode(message, value)
export const readMessage = (from: Uint8Array): Message => decode(message, from)
export const writeReply = (value: Reply): Uint8Array => encode(reply, value)
export const readReply = (from: Uint8Array): Reply => decode(reply, from)

/** A line of an outbox, as it lies on the disk. */
export const writeLine = (value: AnnouncedLine): Uint8Array => encode(announced, value)
export const readLine = (from: Uint8Array): AnnouncedLine => decode(announced, from)
