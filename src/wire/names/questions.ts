/**
 * What a client asks. The entry answers open questions itself and passes sealed cells on; what lies in a cell is a query
 * for one relay alone.
 */
import { fixed, list, record, u8, variants, type ValueOf } from '../codec.ts'
import { certificate, HEADER_SIZE, MAX_ROWS, row } from './chain.ts'
import { constant, hash, n16, n32, n64, rest, sized } from './fields.ts'
import { MAX_NAME_STATE } from './states.ts'

/** Of everything that follows here. */
export const WRAP = 1
const begin = { version: constant(Uint8Array.of(1)), net: u8 }

export const OPEN = { signers: 0x0b, signersAnswer: 0x0c, directory: 0x0c, directoryAnswer: 0x0d, refusal: 0xffff } as const
export const CODE = { unsupported: 1, busy: 2, stale: 4, bad: 5, policy: 6 } as const

export const signersQuestion = record({ ...begin, form: u8, week: n32 })
/** A block that the signers of one week have certified, with the table of the next. */
export const turnAnswer = record({ ...begin, header: fixed(HEADER_SIZE), certificate, rows: list(row, MAX_ROWS, n16) })
export const directoryQuestion = record({ ...begin, what: variants({ Head: [0, {}], Book: [1, { hash }] }) })
export const headAnswer = record({ ...begin, header: fixed(HEADER_SIZE), certificate })
export const bookAnswer = record({ ...begin, book: rest })

// Cells

export const STEM = { keys: 1, call: 2, push: 3, stream: 4, refusal: 0xffff } as const
export const STEM_ANSWER = { keys: 1, reply: 2, taken: 3, receipt: 4 } as const
export const STEM_CODE = { taken: 0, noRoute: 1, staleKey: 2, busy: 3, notOffered: 4, restamp: 0x0100 } as const

export const stemKey = record({
  row: hash, net: u8, notBefore: n64, notAfter: n64, agreement: hash, kem: fixed(1184), signature: fixed(64),
})
export type StemKey = ValueOf<typeof stemKey>
export const STEM_KEY_SIZE = 1329
export const stemKeys = list(sized(n32, STEM_KEY_SIZE, STEM_KEY_SIZE), 8, u8)

export const CELL_SIZES = [2016, 8160] as const
export const stampedCell = record({ stamp: fixed(8), cell: rest })
export const taken = record({ code: n16, bits: u8, tag: n32 })

export const CELL = { call: 1, push: 2, stream: 3 } as const
/** Of a steady stream: some 2.4 MB a day, or 5. Relays also take the largest, which earlier pages send on Windows. */
export const STREAM_SIZES = [8160, 9216, 17_408] as const
/** A large cell of a push that lies in one of the first two. */
export const STREAMED_SIZES = [6992, 8048] as const
export const streamCell = record({ to: fixed(8), form: constant(Uint8Array.of(CELL.stream)), stream: fixed(16), agreement: hash, kem: fixed(1088), sealed: rest })
/** Pushes to other relays, or nothing. */
export const streamContent = record({ number: n32, pushes: list(sized(n16, 8160), 8, u8) })
export const callCell = record({ to: fixed(8), form: constant(Uint8Array.of(CELL.call)), agreement: hash, kem: fixed(1088), sealed: rest })
export const callContent = record({ responseKey: hash, class: u8, query: sized(n16, 6980) })
export const pushCell = record({ to: fixed(8), form: constant(Uint8Array.of(CELL.push)), push: fixed(16), index: u8, rest })
export const pushKeys = record({ agreement: hash, kem: fixed(1088), sealed: rest })
/** Of a push, in front of the thing that it brings. */
export const pushContent = record({ cells: u8, responseKey: hash, hold: u8, a: n32, b: n32, thing: sized(n32, 31_306) })
/** Opened answers, by class. */
export const ANSWER_SIZES = [1984, 8128, 59_904] as const

// Queries

export const heldRecord = record({ lane: u8, serial: n32, revision: n32, slot: n32 })
export const query = variants({
  Lookup: [0x01, { height: n32, mapKey: hash, held: list(heldRecord, 16, u8) }],
  /** More of a long answer, from this byte on. */
  Piece: [0x02, { id: hash, from: n32 }],
  Owners: [0x03, { bits: u8, prefix: n16, after: rest }],
  Record: [0x04, { record: rest }],
  Request: [0x05, { queue: fixed(16), hour: n32, work: n64, agreement: hash, kem: fixed(1088), sealed: fixed(5648) }],
  Drain: [0x06, { queue: fixed(16), key: hash, hour: n32, bits: u8, done: list(fixed(16), 32, u8), signature: fixed(64) }],
  Mail: [0x07, { request: rest }],
  Claim: [0x08, { claim: rest }],
  Sample: [0x09, { asked: rest }],
  Submit: [0x0a, { entry: rest }],
  Tiles: [0x0b, { block: hash, set: u8, tile: n32 }],
})
export type Query = ValueOf<typeof query>

/** Of an answer that comes in pieces, and of one piece. */
export const MAX_ANSWER = 5_374_007
export const PIECE = 57_344
export const lookupAnswer = record({
  form: constant(Uint8Array.of(1)),
  header: fixed(HEADER_SIZE),
  certificate,
  /** All that stands there together: shows what is not there, too. */
  bucket: list(record({ mapKey: hash, hash }), 64, n16),
  path: sized(n16, 256 * 32, 16 * 32),
  state: sized(n16, MAX_NAME_STATE),
  records: list(sized(n32, 16_800), 16, u8),
})
/** The beginning of an answer that fits no cell. It is known by the hash of the whole. */
export const longAnswer = record({ form: constant(Uint8Array.of(2)), id: hash, size: n32, bytes: rest })
export const piece = record({ form: constant(Uint8Array.of(3)), bytes: rest })
export const ownersAnswer = record({
  bits: u8, more: u8, rows: list(record({ ownerKeyHash: hash, mapKey: hash, hint: fixed(96) }), 371, n16),
})
export const drainAnswer = record({ more: u8, requests: list(record({ id: fixed(16), request: sized(n32, 6900) }), 255, u8) })

/** That a receiver keeps a claim, signed. */
export const receipt = record({
  form: constant(Uint8Array.of(1)), row: hash, claim: hash, time: n32, signature: fixed(64),
})
/** Why it does not. The first eight are final. */
export const CLAIM_REFUSAL = {
  Malformed: 0x10, BoxHash: 0x11, BundleHash: 0x12, StaleCe: 0x13, BadHolder: 0x14, Conflict: 0x15, BadSignature: 0x16, BadPayment: 0x17,
  Busy: 2, Forwarded: 0x18, MinWork: 0x19,
} as const

/** The logs of money, as wallets ask for them: a whole tile, or the newest grid point. */
export const SET = { notes: 1, nullifiers: 2, grid: 3 } as const
export const TILE = { [SET.notes]: { leaves: 256, size: 154 }, [SET.nullifiers]: { leaves: 1024, size: 32 } } as const
export const tileAnswer = record({
  set: u8,
  tile: n32,
  block: hash,
  height: n32,
  /** Of the whole log at this block. */
  size: n32,
  leaves: rest,
})
export const gridAnswer = record({ set: constant(Uint8Array.of(SET.grid)), header: fixed(HEADER_SIZE), certificate })
