/** What the relays of a registry say to each other. How it gets there is the business of `Peers`. */
import { decode, encode, fixed, list, optional, record, u8, variants, type ValueOf } from '../../src/wire/index.ts'
import { certificate, hash, header, n32, sized } from '../../src/wire/names/index.ts'

/** Of one block. */
export const MAX_ENTRIES = 60_000
export const number = n32
/** A block as it travels and lies on the disk. */
export const writtenBlock = record({ header, entries: list(sized(n32, MAX_ENTRIES), 2000, n32), certificate: optional(certificate) })
export type WrittenBlock = ValueOf<typeof writtenBlock>

const message = variants({
  /** For whoever puts the next blocks together. */
  Entry: [1, { entry: sized(n32, MAX_ENTRIES) }],
  /** Of claims whose places are final: with enough of them a claim opens. */
  Shares: [2, { shares: list(record({ claim: hash, place: u8, share: fixed(32) }), 500, n32) }],
  /** From the only signer. */
  Final: [3, { block: writtenBlock }],
  /** Blocks from a number on, as many as fit. */
  Tail: [4, { from: n32 }],
  /** The key that cells to this relay are sealed to. */
  StemKey: [5, {}],
  /** What a home holds, for a relay that is asked and is none. */
  Records: [6, { mapKey: hash }],
  Requests: [7, { queue: fixed(16) }],
})
export type Message = ValueOf<typeof message>

export const tail = list(writtenBlock, 2000, n32)

export const writeMessage = (value: Message): Uint8Array => encode(message, value)
export const readMessage = (from: Uint8Array): Message => decode(message, from)
