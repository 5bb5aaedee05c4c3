/** What the relays of a registry say to each other. How it gets there is the business of `Peers`. */
import { decode, encode, fixed, flag, list, optional, record, u8, variants, type ValueOf } from '../../src/wire/index.ts'
import { certificate, hash, header, MAX_BOOK_ROW, MAX_NAME_STATE, MAX_ROWS, n16, n32, n64, sized } from '../../src/wire/names/index.ts'
import { LITTLE, QUESTION, type Price } from '../shares.ts'

/** Of one block. With its header and a signature it fits one word. */
export const MAX_ENTRIES = 60_000
export const MAX_LEAVES = 300
/** Of an answer that comes in parts. */
export const MAX_PART = 64_000

const entries = list(sized(n32, MAX_ENTRIES), 8000, n32)
/** A block as it travels and lies on the disk. */
export const bareBlock = record({ header, entries })
const signature = fixed(64)
const vote = record({ week: n32, row: u8, id: hash, slot: n64, signature })
export const votes = list(record({ row: u8, signature }), MAX_ROWS, u8)

export const message = variants({
  /** For whoever puts the next blocks together. */
  Entry: [1, { entry: sized(n32, MAX_ENTRIES) }],
  /** Of claims whose places are final: with enough of them a claim opens. */
  Shares: [2, { shares: list(record({ claim: hash, place: u8, share: fixed(32) }), 500, n32) }],
  /** The leader of a step signs its block. */
  Propose: [3, { block: bareBlock, signature }],
  Vote: [8, { vote }],
  /** A line block is final for this signer. */
  Seal: [9, { seal: record({ week: n32, row: u8, id: hash, signature }) }],
  /** Blocks and votes from a number on, without the first `skip` parts. */
  Tail: [4, { from: n32, skip: n32 }],
  /** The key that cells to this relay are sealed to. */
  StemKey: [5, {}],
  /** Where that relay is found, and by which key it votes. */
  About: [10, {}],
  /** What a home holds, for a relay that is asked and is none. */
  Records: [6, { mapKey: hash }],
  Requests: [7, { queue: fixed(16) }],

  // For a relay that lacks more than blocks
  /** The newest certified block. */
  Head: [16, {}],
  /** With which the signers of a week brought the next. */
  Turn: [17, { week: n32 }],
  /** 256 hashes of the tree of names. */
  Row: [18, { group: optional(u8) }],
  /** Which names stand in them, as many as fit. Of the first one what follows `from`, in bytes. */
  Buckets: [19, { buckets: list(n16, 256), from: n32 }],
  /** What the registry keeps of these, as many as fit. */
  Names: [23, { mapKeys: list(hash, 256) }],
  /** A part of what the state holds beside names. */
  Rest: [20, { from: n32 }],
  Book: [21, {}],
  /** Of money, from these numbers on. */
  Leaves: [22, { notes: n32, nullifiers: n32 }],
})
export type Message = ValueOf<typeof message>

/** What each takes from the share of the relay that says it. `LITTLE`: it waits for its share where it is worked on. */
export const PRICES: Readonly<Record<Message['kind'], Price>> = {
  Shares: { vote: 1 }, StemKey: QUESTION, About: QUESTION, Records: QUESTION, Requests: QUESTION,
  Entry: LITTLE, Propose: LITTLE, Vote: LITTLE, Seal: LITTLE, Tail: LITTLE,
  Head: LITTLE, Turn: LITTLE, Row: LITTLE, Buckets: LITTLE, Names: LITTLE, Rest: LITTLE, Book: LITTLE, Leaves: LITTLE,
}

export const tailPart = variants({
  Block: [1, { block: bareBlock }],
  /** Of the block before. */
  Votes: [2, { votes }],
  Certificate: [3, { certificate }],
})
export const about = record({ voteKey: hash, place: sized(n16, MAX_BOOK_ROW) })
export type TailPart = ValueOf<typeof tailPart>
export const tail = record({ parts: list(sized(n32, MAX_PART), 4000, n32), yours: optional(vote), top: n32, signs: flag, more: flag })
export const head = record({ header, certificate })
/** Only the first one may be cut. */
export const buckets = list(record({ bucket: n16, size: n32, names: sized(n32, MAX_ENTRIES) }), 256)
export const names = list(sized(n16, MAX_NAME_STATE), 256)
/** A commitment and its sealed note; nullifiers. */
export const leavesPart = record({ notes: list(fixed(154), MAX_LEAVES), nullifiers: list(hash, MAX_LEAVES) })
export const restPart = record({ head: hash, size: n32, bytes: sized(n32, MAX_ENTRIES) })

export const writeMessage = (value: Message): Uint8Array => encode(message, value)
export const readMessage = (from: Uint8Array): Message => decode(message, from)
