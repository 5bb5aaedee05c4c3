/** What the first registry and its clients say to each other, byte for byte, where it differs from today's. */
import { bytes, encode, fixed, list, record, u8, variants, type Field, type ValueOf } from '../../../wire/index.ts'
import {
  bookRow, constant, decodeWhole, hash, HEADER_SIZE, n16, n32, n64, rest, row, sized, stamp, work,
} from '../../../wire/names/index.ts'
import { NET, Refusal } from '../../../registry/index.ts'

// ── Blocks ───────────────────────────────────────────────────────────────────────────────────────────────────────

const log = record({ size: n32, root: hash })

/** What a block says beside its header, which holds the digest of it. */
export const facts = record({
  /** Who signs blocks, and may begin the network anew. */
  signer: hash,
  /** How often it began anew. */
  resets: n32,
  /** The week's first block, over which all work of the week is done. Zeros in that block itself. */
  anchor: hash,
  /** Tries that a ticket takes on average, and how often that was doubled for a rush. */
  difficulty: n32,
  surge: u8,
  /** Notes that nobody has spent. */
  live: n32,
  relays: n16,
  notes: log,
  spent: log,
  coins: log,
  converted: log,
})
export type Facts = ValueOf<typeof facts>
export const block = record({ header: fixed(HEADER_SIZE), facts })

/** The registry's rules. A header holds the digest of them. */
export const rules = record({
  isBeta: u8,
  /** With fewer notes than these nobody spends one: it would be known whose it is. */
  leastLive: n32,
  /** How a spend is proven: 0 for not at all. */
  proof: u8,
  ticket: work,
  renewal: n32,
  stamp: work,
  /** Seconds. */
  ticketGood: n32,
  reveal: n32,
  lease: n32,
  renewable: n32,
  certificate: n32,
  requestBits: u8,
})
export type Rules = ValueOf<typeof rules>

export const place = record({ row, entry: bookRow })
export type Place = ValueOf<typeof place>
export const MAX_RELAYS = 4096

export const genesis = record({
  magic: constant(new TextEncoder().encode('ZEVIVED1')),
  version: constant(Uint8Array.of(1)),
  net: u8,
  slot: n64,
  /** Above those of the network before: a height alone says which one somebody follows. */
  height: n32,
  signer: hash,
  resets: n32,
  difficulty: n32,
  rules,
  relays: list(place, MAX_RELAYS, n16),
})
export type Genesis = ValueOf<typeof genesis>

/** Verified steps from one block to a later one, as a release carries them. */
export const walk = record({
  magic: constant(new TextEncoder().encode('ZELNANCW')),
  version: constant(Uint8Array.of(1)),
  net: u8,
  genesis: hash,
  start: hash,
  steps: list(record({ step: sized(n32, 2048), signatures: list(fixed(64), 64, n16) }), 0xffff, n16),
})

// ── Open questions ───────────────────────────────────────────────────────────────────────────────────────────────

export const ASK = { tip: 1, step: 2, signatures: 3, taken: 4, relays: 5, rules: 6, part: 7, pin: 8, reset: 9 } as const
/** Kinds of answers. */
export const TOLD = { tip: 1, step: 2, signatures: 3, taken: 4, relays: 5, rules: 6, long: 7, part: 8, heard: 9, reset: 10 } as const
/** How far a step leads: to the day's first block, the newest one, or the last one of a week. */
export const TO = { day: 0, tip: 1, week: 2 } as const

const begin = { begin: constant(Uint8Array.of(1, NET)) }
/** Of answers that come in parts. */
export const PART = 48 * 1024
const MOST_LONG = 4 * 2 ** 20
export const MOST_PARTS = Math.ceil(MOST_LONG / PART)

export const tipAnswer = record({ ...begin, height: n64, hard: n64, id: hash, time: n64 })
export const stepQuestion = record({ ...begin, have: n64, to: u8 })
export const stepAnswer = record({ ...begin, step: variants({ None: [0, {}], Step: [1, { bytes: sized(n32, MOST_LONG) }] }) })
/** The signers' places to show, of this block. */
export const signaturesQuestion = record({ ...begin, block: hash, places: list(u8, 64, u8) })
export const signaturesAnswer = record({ ...begin, signatures: list(fixed(64), 64, u8) })
export const relaysQuestion = record({ ...begin, root: hash, places: list(n16, 64, u8) })
export const relaysAnswer = record({ ...begin, rows: list(record({ at: n16, place, path: fixed(12 * 32) }), 64, u8) })
export const rulesQuestion = record({ ...begin, hash })
export const rulesAnswer = record({ ...begin, rules: rest })
export const pinTold = record({ ...begin, id: hash, height: n64 })
export const longAnswer = record({ ...begin, id: fixed(16), parts: n16 })
export const partQuestion = record({ ...begin, id: fixed(16), at: n16 })
export const partAnswer = record({ ...begin, id: fixed(16), at: n16, parts: n16, part: sized(n32, PART) })

export const resetQuestion = record({ ...begin, resets: n32 })
/** A new beginning: the last block of the chain that ends, and the first file of the next one. */
export const reset = record({ resets: n32, notBefore: n64, height: n32, last: hash, genesis: sized(n32, MOST_LONG) })
export const resetAnswer = record({ ...begin, reset: variants({ None: [0, {}], Reset: [1, { reset, signature: fixed(64) }] }) })

export const ask = <T>(field: Field<T>, value: Omit<T, 'begin'>): Uint8Array => encode(field, { begin: undefined, ...value } as T)

/** `area` names in an error what was read. */
export function whole<T>(field: Field<T>, bytes: Uint8Array, area: string): T {
  try {
    return decodeWhole(field, bytes)
  } catch {
    throw new Refusal(area, 'Malformed')
  }
}

// ── Entries ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const TYPE = {
  commit: 0x10, reveal: 0x11, renew: 0x12, perpetuate: 0x13, rotate: 0x14, certificate: 0x15, refresh: 0x20, convert: 0x22, converted: 0x23,
} as const
export type EntryType = (typeof TYPE)[keyof typeof TYPE]

/** How a note is spent without showing which: 117 bytes. The proof travels beside it. */
export const spend = record({ proof: u8, height: n64, root: hash, nullifier: hash, proofHash: hash, stamp })
export type Spend = ValueOf<typeof spend>

const paid = variants({ Work: [0, { ticket: stamp }], Note: [1, { spend }] })

export const BODIES = {
  [TYPE.commit]: record({ name: hash, paid }),
  [TYPE.reveal]: record({ commit: hash, index: hash, tier: u8, sigma: hash, refund: hash, next: hash, origin: fixed(56), hint: fixed(96) }),
  [TYPE.renew]: record({ mapKey: hash, byRenewer: u8, ticket: stamp }),
  [TYPE.perpetuate]: record({ mapKey: hash, spend }),
  [TYPE.rotate]: record({ mapKey: hash, serial: n32, owner: hash, next: hash, origin: fixed(56), hint: fixed(96) }),
  [TYPE.refresh]: record({ spend, commitment: hash }),
  [TYPE.convert]: record({ coin: hash, bound: hash, stamp }),
  [TYPE.converted]: record({ commit: hash, key: hash, commitment: hash, sigma: hash }),
} as const
export type BodyFor<T extends keyof typeof BODIES> = ValueOf<(typeof BODIES)[T]>

// ── Sealed questions that today's relays do not know ─────────────────────────────────────────────────────────────

export const SET = { notes: 1, spent: 2, coins: 3, converted: 4 } as const
export type SetNumber = (typeof SET)[keyof typeof SET]
export const TILE = 256
const TILE_PATH = (32 - 8) * 32

export const ownQuery = variants({
  Sets: [0x40, { set: u8, from: n32, count: u8 }],
  Conversions: [0x41, {}],
})
export const setsAnswer = record({
  block: hash, set: u8, from: n32, tiles: list(record({ leaves: bytes(TILE * 32), path: fixed(TILE_PATH) }), 8, u8),
})
export const conversionsAnswer = record({ coins: list(hash, 250, u8) })
