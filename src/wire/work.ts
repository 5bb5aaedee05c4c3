/**
 * Proof of work: a number that, written as 8 bytes behind a statement, gives their SHA-256 some leading zero bits. The
 * core's `grind` searches and `grindHolds` checks; here stands what the work is done over and what it costs.
 */
import { bigEndian, encode } from './codec.ts'
import type { HoldMark } from './mail.ts'
import type { Hash } from './parts.ts'
import { statement } from './statements.ts'

/** Found inside one synchronous call, on a phone too: some 16,000 tries. */
export const QUEUE_WORK_BITS = 14
/** What a relay asks for on top while a queue fills beyond its half. */
const QUEUE_SURGE_MAX = 6
/** Enough for any queue: for a deposit that nobody can work on later. */
export const QUEUE_WORK_MOST = QUEUE_WORK_BITS + QUEUE_SURGE_MAX
/** `filled`: the part of the queue that is taken. */
export const queueWorkBits = (filled: number): number =>
  QUEUE_WORK_BITS + Math.min(QUEUE_SURGE_MAX, Math.max(0, Math.ceil((filled - 0.5) * 2 * QUEUE_SURGE_MAX)))
export const CALL_WORK_BITS = 14
/** Once in the life of a channel. */
export const FEED_WORK_BITS = 18
export const HOLD_WORK_BITS = 20
/** For a file's mailbox with `size` bytes in it: one bit more for each doubling above 1 MiB, 26 for a full one. */
export const fileHoldBits = (size: number): number => HOLD_WORK_BITS + Math.ceil(Math.log2(Math.max(1, size / 2 ** 20)))
/** What a relay may ask on top while its store of hold marks fills. */
export const HOLD_SURGE_MAX = 4

/** Over a deposit into a public queue; the envelope begins with the queue's id. */
export const queueWork = (envelope: Uint8Array, hash: Hash): Uint8Array => statement('QueueWork', hash(envelope))
/** Over a conduit, by the one who opens it. */
export const callWork = (conduit: Uint8Array, token: Uint8Array): Uint8Array => statement('CallWork', conduit, token)
export const feedWork = (key: Uint8Array): Uint8Array => statement('FeedWork', key)
/** With its number this fits one block of SHA-256: the only work that takes millions of tries. */
export const holdWork = ({ mailbox, untilHour }: Pick<HoldMark, 'mailbox' | 'untilHour'>): Uint8Array =>
  statement('HoldWork', mailbox, encode(bigEndian(4), untilHour))
