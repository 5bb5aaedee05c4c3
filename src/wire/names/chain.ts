/** Blocks, who signs them, and where the relays are that do. */
import { fixed, list, optional, record, u8, type ValueOf } from '../codec.ts'
import { constant, hash, n16, n32, n64, series, sized, text, zeros } from './fields.ts'

export const HEADER_SIZE = 1024
export const ROW_SIZE = 85
export const MAX_ROWS = 128
const MAX_SIGNATURES = 16 + MAX_ROWS * 64
export const MAX_BOOK = 49_000

export const BLOCK = { line: 1, grid: 2, turn: 4 } as const

export const header = record({
  version: constant(Uint8Array.of(1)),
  net: u8,
  /** Bits of `BLOCK`. */
  flags: n16,
  /** Of the table that signs this block. */
  week: n32,
  /** Lines since the genesis. */
  height: n32,
  /** Blocks before this one in its chain. */
  number: n32,
  slot: n64,
  parentSlot: n64,
  chain: hash,
  parent: hash,
  table: hash,
  /** Zeros but at a turn. */
  nextTable: hash,
  book: hash,
  namesRoot: hash,
  names: n32,
  rest: hash,
  params: hash,
  entries: hash,
  notesRoot: hash,
  notesSize: n32,
  encRoot: hash,
  nullifiersRoot: hash,
  room: zeros(600),
})
export type Header = ValueOf<typeof header>

/** A bit for each row of the table, highest bit first, then one signature for each set bit. */
export const certificate = sized(n16, MAX_SIGNATURES)

export const ROW = { signs: 1, inactive: 2 } as const
/** One relay in the table of a week. */
export const row = record({
  /** Its static key: what links, shares of claims and the page's list know it by. */
  key: hash,
  voteKey: hash,
  weight: n16,
  /** Bits of `ROW`. */
  flags: u8,
  operator: fixed(16),
  room: zeros(2),
})
export type Row = ValueOf<typeof row>
export const table = list(row, MAX_ROWS, n16)
export const rowsOf = series(row)

/** What a relay may be used for. */
export const ROLE = { clients: 1, resolver: 4, exit: 8, keeper: 16, collector: 32, entry: 128 } as const
/** Where a relay is found. Rows stand in the order of the table. */
export const bookRow = record({
  key: hash,
  roles: u8,
  level: u8,
  group: fixed(8),
  reward: hash,
  overlay: text(u8, 255),
  addresses: list(record({ kind: u8, tls: u8, port: n16, host: text(u8, 255) }), 8, u8),
})
export type BookRow = ValueOf<typeof bookRow>
export const MAX_BOOK_ROW = 300
export const book = series(bookRow)

/** Where a registry stood at some time, for clients that come later. */
export const point = record({
  version: constant(Uint8Array.of(1)),
  net: u8,
  number: n32,
  height: n32,
  slot: n64,
  id: hash,
  table: hash,
  room: zeros(2),
})
export const POINT_SIZE = 84

export const work = record({ memoryKiB: n32, passes: u8, difficulty: n32, preBits: u8 })
export type Work = ValueOf<typeof work>

export const genesis = record({
  magic: constant(new TextEncoder().encode('ZEVIVED2')),
  /** Which rules the state follows. */
  rules: u8,
  net: u8,
  slot: n64,
  table,
  book: sized(n32, MAX_BOOK),
  /** For free claims, and for all else. */
  claimWork: work,
  entryWork: work,
  tech: fixed(82),
  money: fixed(212),
  grants: list(fixed(48), 4096, n16),
  /** A certified header whose names and logs go on, or nothing. */
  older: optional(fixed(HEADER_SIZE)),
})
export type Genesis = ValueOf<typeof genesis>
