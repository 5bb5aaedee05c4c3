/** What crosses to a relay, byte for byte. The core writes and reads with it, and so does the relay. */

// The serialisation itself, which the core's own records use too
export {
  added, bigEndian, bytes, count, decode, encode, fixed, flag, list, optional, Reader, record, u16, u32, u64, u8, utf8,
  variants, WireError,
} from './codec.ts'
export type { Field, ValueOf } from './codec.ts'

export { FETCH_ENTRY_SIZE, FETCH_SLOTS, readFetchEntry, writeFetchEntry } from './parts.ts'
export type { FetchEntry, Hash } from './parts.ts'
export { label, statement } from './statements.ts'
export type { Purpose } from './statements.ts'

export { decodeRequest, encodeRequest, fetchStatement, signedPart, watchStatement } from './requests.ts'
export type { Request, RequestOf, SignedRequest } from './requests.ts'
export { CAPABILITY, decodeResponse, encodeResponse, MAX_PIECES, PIECE_LEN, REFUSAL, workAsked, workRefusal } from './responses.ts'
export type { Response, ResponseOf } from './responses.ts'
export { ACK_CELL_LEN, ackCell, holdMark, MAIL_REFUSAL, readDigest } from './mail.ts'
export type { AckCell, HoldMark, MailAnswer, MailRequest } from './mail.ts'
export {
  FEED_KEPT_ITEMS, FEED_PAGE_BYTES, FEED_PAGE_ITEMS, feedEpoch, feedId, feedItemId, feedItemStatement, headStatement, MAX_FEED_ITEM,
  readFeedItem, writeFeedItem,
} from './feeds.ts'
export type { FeedItem } from './feeds.ts'
export { conduitId, conduitRole, conduitToken, relayId } from './calls.ts'

export { agreementStatement, baseOf, decodeBundle, encodeBundle, MAX_ONE_TIME_KEYS, prekeyStatement } from './bundles.ts'
export type { Bundle, OneTimeKey } from './bundles.ts'
export { fileMailId, inboxId, isFileMail, mailboxId, mailId, queueId, readerTag } from './boxes.ts'
export {
  BOX_SIZE, boxOf, dayOf, envelopeId, envV2Statement, MAX_ENVELOPE, MAX_FILE_ENVELOPE, mayLay, PLACE_SIZE, placeOf, readEnvV2,
  readerTagOf, TAIL_SIZE, writeEnvV2,
} from './envelopes.ts'
export type { EnvV2 } from './envelopes.ts'
export {
  CALL_WORK_BITS, callWork, FEED_WORK_BITS, feedWork, fileHoldBits, HOLD_SURGE_MAX, HOLD_WORK_BITS, holdWork, QUEUE_WORK_BITS, QUEUE_WORK_MOST, queueWork, queueWorkBits,
} from './work.ts'
export {
  ackForm, answerSize, frame, ID_SIZE, MAX_PLAINTEXT, PAD_B, PAD_CALL, PAD_HOLD, PAD_V2, pieceSelector, requestSizes, sizeClass,
} from './frames.ts'
