/** Requests and answers of the mail form, which travel inside one kind of request to a relay. */
import { bigEndian, bytes, encode, fixed, flag, list, optional, record, u16, u32, u8, variants, WireError, type Field, type ValueOf } from './codec.ts'
import { MAX_ENVELOPE, PLACE_SIZE } from './envelopes.ts'
import { FETCH_SLOTS, fetchEntries, id, type Hash } from './parts.ts'
import { label } from './statements.ts'

const place = fixed(PLACE_SIZE)
/** A mailbox to read by place, among decoys. */
const READ_SLOTS = 17

export const ACK_CELL_LEN = 2049
const ACK_PLACES = 63
const ackPlace = record({ tag: id, key: id })

/** Shows that envelopes of one mailbox were opened: each tag is the head of the hash of its key. */
export interface AckCell {
  mailbox: Uint8Array
  /** The newest date among the envelopes: how long a relay may still hold copies. */
  day: number
  opened: ValueOf<typeof ackPlace>[]
}

/**
 * One size, whatever it carries: the number of places in use, a head of 32 bytes (mailbox, date, zeros), 63 places of 32.
 */
export const ackCell: Field<AckCell> = {
  least: ACK_CELL_LEN,
  write(to, { mailbox, day, opened }) {
    if (opened.length > ACK_PLACES) throw new RangeError(`expected at most ${ACK_PLACES} acknowledgements`)
    u8.write(to, opened.length)
    id.write(to, mailbox)
    bigEndian(2).write(to, day)
    to.raw(new Uint8Array(14))
    for (const entry of opened) ackPlace.write(to, entry)
    to.raw(new Uint8Array((ACK_PLACES - opened.length) * ackPlace.least))
  },
  read(from) {
    const used = u8.read(from)
    if (used > ACK_PLACES) throw new WireError('acknowledgement cell out of bounds')
    const mailbox = id.read(from)
    const day = bigEndian(2).read(from)
    from.take(14)
    const opened = Array.from({ length: used }, () => ackPlace.read(from))
    from.take((ACK_PLACES - used) * ackPlace.least)
    return { mailbox, day, opened }
  },
}

/** Asks relays to keep a mailbox until an hour counted from 1970. `work` was found over `holdWork`. */
export const holdMark = record({ version: u8, mailbox: id, untilHour: bigEndian(4), work: bigEndian(8) })
export type HoldMark = ValueOf<typeof holdMark>

export const mailRequest = variants({
  /** DEPOSIT2: an `EnvV2`. */
  Deposit: [1, { envelope: bytes(MAX_ENVELOPE) }],
  /** FETCH2: envelopes of the mailboxes in the order in which they are named, while they fit. */
  Fetch: [2, { entries: fetchEntries(FETCH_SLOTS), padTo: optional(u32) }],
  /** ACK2 */
  Ack: [3, { cell: ackCell }],
  Hold: [4, { mark: holdMark }],
  /**
   * FETCH2 by cursor: what lies after a place, whole or as places only. Marks nothing as read. Of the mailboxes named, the
   * first that holds something after the place is served.
   */
  Read: [5, { placesOnly: flag, after: place, entries: fetchEntries(READ_SLOTS), padTo: optional(u32) }],
})
export type MailRequest = ValueOf<typeof mailRequest>

/** Why a relay refuses mail. A client reads it as the text "mail error " and the code. */
export const MAIL_REFUSAL = {
  malformed: 1,
  /** The envelope's date lies more than seven days back, or ahead. */
  date: 2,
  /** A signature, a proof or an acknowledgement key does not fit. */
  proof: 3,
  /** A hold mark with less work than it costs now. */
  work: 4,
  /** The day's share of reads by cursor, of this address or of the whole relay. */
  share: 5,
  /** The relay's signature checks, or the day's share of reads of this one mailbox. */
  budget: 6,
  busy: 7,
} as const

export const mailAnswer = variants({
  Ok: [1, {}],
  Refused: [2, { code: u16 }],
  /** `keepDays` 0: a relay that only passes mail on. `left`: more was waiting than fitted. */
  Fetched: [3, { keepDays: u16, left: flag, envelopes: list(bytes(MAX_ENVELOPE), 255, u8) }],
  /**
   * `asked` is the request's `readDigest`. `surge`: present surcharge of a hold mark, in bits. Envelopes come without their
   * places, which follow from them.
   */
  Read: [4, {
    asked: id, keepDays: u16, surge: u8, more: flag, next: place,
    places: list(place, 1024), envelopes: list(bytes(MAX_ENVELOPE), 255, u8),
  }],
})
export type MailAnswer = ValueOf<typeof mailAnswer>

/** Ties the answer of a read by cursor to its request: which mailboxes, how, and from where. */
export const readDigest = (read: Extract<MailRequest, { kind: 'Read' }>, hash: Hash): Uint8Array =>
  hash(label('MailRead'), encode(mailRequest, { ...read, padTo: undefined })).slice(0, 16)
