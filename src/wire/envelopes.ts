/**
 * Envelopes as relays see them. Every envelope begins with the 16-byte id of the box it is meant for, a mailbox or a
 * delivery queue; behind it everything is sealed. The mail form, `EnvV2`, wraps such an envelope:
 *
 *   offset  size
 *        0     1  version, 2
 *        1    32  deposit key of the mailbox
 *       33     2  date: days since 1970, big-endian
 *       35    16  acknowledgement tag
 *       51    16  mailbox id, the head of the wrapped envelope
 *       67     …  seal; its last 16 bytes ring the receiver's watcher, or look as if
 *      -64    64  signature by the deposit key over all before
 *
 * In a file's mailbox the seal begins with the 16-byte tag of the readers' key, at offset 67.
 */
import { bytesEq, exactly, gConcat } from '../base/bytes.ts'
import { DAY_MS } from '../base/time.ts'
import { fileMailId, isFileMail, mailId } from './boxes.ts'
import { WireError } from './codec.ts'
import type { Hash } from './parts.ts'
import { statement } from './statements.ts'

/** Largest envelope a relay takes, in either form. */
export const MAX_ENVELOPE = 60_000
/** Largest envelope of a file: alone in the answer to a read by place, it just fills that answer's class. */
export const MAX_FILE_ENVELOPE = 59_899
export const BOX_SIZE = 16
/** What a mailbox watcher compares: the end of every envelope. */
export const TAIL_SIZE = 16

const VERSION = 2
const WRAPPED_AT = 51
const SIGNATURE_SIZE = 64
const READER_TAG_SIZE = 16

/** The mailbox or queue an envelope is meant for. */
export const boxOf = (envelope: Uint8Array): Uint8Array => envelope.subarray(0, BOX_SIZE)

/** The content address under which a relay keeps one copy and a client reads one copy, for either form. */
export const envelopeId = (envelope: Uint8Array, hash: Hash): Uint8Array => hash(envelope).slice(0, 16)

/** The date of an envelope: days since 1970, UTC. */
export const dayOf = (ms: number): number => Math.floor(ms / DAY_MS)

export interface EnvV2 {
  depositKey: Uint8Array
  day: number
  /** Whoever shows the key behind this tag has opened the envelope: every copy may go. */
  ackTag: Uint8Array
  /** The wrapped envelope: all that opening it needs. */
  envelope: Uint8Array
  signature: Uint8Array
}

export function writeEnvV2(env: Omit<EnvV2, 'signature'>, sign: (statement: Uint8Array) => Uint8Array): Uint8Array {
  const unsigned = gConcat(
    Uint8Array.of(VERSION), exactly(env.depositKey, 32, 'deposit key'), Uint8Array.of(env.day >> 8, env.day),
    exactly(env.ackTag, 16, 'acknowledgement tag'), env.envelope,
  )
  return gConcat(unsigned, sign(statement('EnvV2', unsigned)))
}

/** Views into `bytes`. The signature is not checked here: `envV2Statement` is what it must cover. */
export function readEnvV2(bytes: Uint8Array): EnvV2 {
  const end = bytes.length - SIGNATURE_SIZE
  const ofFile = isFileMail(bytes.subarray(WRAPPED_AT))
  const least = WRAPPED_AT + BOX_SIZE + (ofFile ? READER_TAG_SIZE : 0) + TAIL_SIZE
  if (bytes[0] !== VERSION || end < least || bytes.length > (ofFile ? MAX_FILE_ENVELOPE : MAX_ENVELOPE)) {
    throw new WireError('not a mail envelope')
  }
  return {
    depositKey: bytes.subarray(1, 33),
    day: bytes[33]! * 256 + bytes[34]!,
    ackTag: bytes.subarray(35, WRAPPED_AT),
    envelope: bytes.subarray(WRAPPED_AT, end),
    signature: bytes.subarray(end),
  }
}

export const envV2Statement = (bytes: Uint8Array): Uint8Array => statement('EnvV2', bytes.subarray(0, -SIGNATURE_SIZE))

/** Of a file's envelope, as `EnvV2` wraps it. */
export const readerTagOf = (envelope: Uint8Array): Uint8Array => envelope.subarray(BOX_SIZE, BOX_SIZE + READER_TAG_SIZE)

/** Whether the mailbox of an envelope is one for its deposit key. The signature by that key is another question. */
export function mayLay({ depositKey, envelope }: Pick<EnvV2, 'depositKey' | 'envelope'>, hash: Hash): boolean {
  const box = boxOf(envelope)
  return bytesEq(isFileMail(box) ? fileMailId(readerTagOf(envelope), depositKey, hash) : mailId(depositKey, hash), box)
}

/**
 * Where an envelope stands in its mailbox: its date in two bytes, big-endian, then its id. Places sort as bytes do, and a
 * read by place gives what lies after one.
 */
export const PLACE_SIZE = 18
export const placeOf = (day: number, id: Uint8Array): Uint8Array => gConcat(Uint8Array.of(day >> 8, day), id)
