/** The registry of names, byte for byte: what clients ask of relays, and relays of each other. A door of its own, since it comes late. */
export { constant, decodeWhole, hash, n16, n32, n64, rest, series, sized, text, zeros } from './fields.ts'
export {
  BLOCK, book, bookRow, certificate, genesis, header, HEADER_SIZE, MAX_BOOK, MAX_BOOK_ROW, MAX_ROWS, point, POINT_SIZE, ROLE, ROW, row, ROW_SIZE, rowsOf, table,
  work,
} from './chain.ts'
export type { BookRow, Genesis, Header, Row, Work } from './chain.ts'
export {
  BODY, box, BOX_SIZE, claimPayment, ENTRY, entryFrame, MAX_HOLDERS, OWNER_AUTH_SIZE, ownerAuth, payment, PROOF_SIZE, readBody, readEntry, stamp,
  STAMP_SIZE, unproved, writeEntry,
} from './entries.ts'
export type { BodyOf, Box, ClaimBody, Entry, Share, Stamp } from './entries.ts'
export { MAX_NAME_STATE, nameRecord, nameState } from './states.ts'
export type { NameRecord, NameState } from './states.ts'
export {
  ANSWER_SIZES, bookAnswer, callCell, callContent, CELL, CELL_SIZES, CLAIM_REFUSAL, CODE, directoryQuestion, drainAnswer, headAnswer, heldRecord,
  longAnswer, lookupAnswer, MAX_ANSWER, OPEN, ownersAnswer, pushCell, pushContent, pushKeys, query, receipt, signersQuestion, stampedCell, STEM, STEM_ANSWER,
  PIECE, piece, STEM_CODE, stemKey, STEM_KEY_SIZE, stemKeys, STREAM_SIZES, STREAMED_SIZES, streamCell, streamContent, taken, turnAnswer, WRAP, gridAnswer, SET, TILE, tileAnswer,
} from './questions.ts'
export type { Query, StemKey } from './questions.ts'
