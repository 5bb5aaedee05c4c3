/** What changes the registry: claims of names and their keys, renewals, certificates, payments, and what signers ask for. */
import { encode, fixed, list, record, u8, variants, WireError, type Field, type ValueOf } from '../codec.ts'
import { row } from './chain.ts'
import { decodeWhole, hash, n16, n32, n64, sized } from './fields.ts'

export const ENTRY = { claim: 0x10, key: 0x11, alive: 0x12, certificate: 0x15, payment: 0x25, roll: 0x30 } as const

/** Every entry travels in this frame, and is known by the hash of all of it. */
export const entryFrame = record({ type: u8, body: sized(n16, 0xffff), auth: sized(n32, 8192) })
export type Entry = ValueOf<typeof entryFrame>

/** Work over a certified block: that block's height and the number found. The last field of every body that carries one. */
export const stamp = record({ height: n32, number: n64 })
export type Stamp = ValueOf<typeof stamp>
export const STAMP_SIZE = 12

/** An owner's signature, with both halves of the key that it is known by. */
export const ownerAuth = record({ key: hash, laterKeyHash: hash, signature: fixed(64) })
export const OWNER_AUTH_SIZE = 128

/** One share of the key that opens a claim, for one relay. */
export const share = record({ row: n16, sealed: fixed(48), check: fixed(16) })
export type Share = ValueOf<typeof share>
export const MAX_HOLDERS = 64

const holders: Field<{ need: number; ephemeral: Uint8Array; shares: Share[] }> = {
  least: 34,
  write(to, { need, ephemeral, shares }) {
    if (shares.length > MAX_HOLDERS) throw new RangeError('too many holders')
    u8.write(to, shares.length)
    u8.write(to, need)
    hash.write(to, ephemeral)
    for (const one of shares) share.write(to, one)
  },
  read(from) {
    const many = from.byte()
    if (many > MAX_HOLDERS) throw new WireError('too many holders')
    const need = from.byte()
    const ephemeral = from.take(32)
    return { need, ephemeral, shares: Array.from({ length: many }, () => share.read(from)) }
  },
}

/** Who may write a name's records, and until when. Four places, also where fewer are used: every box has one length. */
export const certificateInBox: Field<{ notAfter: number; renewKeyHash: Uint8Array; lanes: Uint8Array[] }> = {
  least: 169,
  write(to, { notAfter, renewKeyHash, lanes }) {
    if (lanes.length > 4) throw new RangeError('more than four lanes')
    n64.write(to, notAfter)
    hash.write(to, renewKeyHash)
    u8.write(to, lanes.length)
    for (let i = 0; i < 4; i++) hash.write(to, lanes[i] ?? new Uint8Array(32))
  },
  read(from) {
    const notAfter = n64.read(from)
    const renewKeyHash = from.take(32)
    const many = from.byte()
    if (many > 4) throw new WireError('more than four lanes')
    const lanes = Array.from({ length: 4 }, () => from.take(32))
    if (lanes.slice(many).some((lane) => lane.some(Boolean))) throw new WireError('something where zeros belong')
    return { notAfter, renewKeyHash, lanes: lanes.slice(0, many) }
  },
}

/** What a claim hides until its place is final. */
export const box = record({
  index: hash, tier: u8, sigma: hash, nextKeyHash: hash, origin: fixed(56), hint: fixed(96), certificate: certificateInBox,
})
export type Box = ValueOf<typeof box>
export const BOX_SIZE = 434

const unprovedFields = {
  /** Of the grid point whose logs the proof speaks of. */
  height: n32,
  nullifier1: hash,
  nullifier2: hash,
  commitment1: hash,
  commitment2: hash,
  out: n64,
  note1: fixed(122),
  note2: fixed(122),
}
/** What the proof speaks of. */
export const unproved = record(unprovedFields)
const paymentFields = { ...unprovedFields, proofHash: hash }
export const payment = record({ ...paymentFields, stamp })
/** The payment of a claim: the claim's own stamp counts for both. */
export const claimPayment = record(paymentFields)
export const PROOF_SIZE = 4949

export const BODY = {
  [ENTRY.claim]: record({
    /** Of the table whose rows the shares name. */
    week: n32,
    /** K: index, tier and sigma, hidden. */
    name: hash,
    keyHash: hash,
    recordHash: hash,
    refund: hash,
    holders,
    box: fixed(BOX_SIZE),
    payment: sized(n16, 416),
    stamp,
  }),
  [ENTRY.key]: record({ claim: hash, key: hash }),
  [ENTRY.alive]: record({ mapKey: hash, serial: n32, block: hash, signer: u8, stamp }),
  [ENTRY.certificate]: record({ mapKey: hash, serial: n32, notAfter: n64, renewKeyHash: hash, lanes: list(hash, 4, u8), stamp }),
  [ENTRY.payment]: payment,
  [ENTRY.roll]: record({
    week: n32,
    changes: list(variants({ Remove: [0, { key: hash }], Set: [1, { row, place: sized(n16, 300) }] }), 256, n16),
  }),
} as const
export type BodyOf<T extends keyof typeof BODY> = ValueOf<(typeof BODY)[T]>
export type ClaimBody = BodyOf<typeof ENTRY.claim>

export const writeEntry = (entry: Entry): Uint8Array => encode(entryFrame, entry)
export const readEntry = (frame: Uint8Array): Entry => decodeWhole(entryFrame, frame)
export const readBody = <T extends keyof typeof BODY>(type: T, body: Uint8Array): BodyOf<T> =>
  decodeWhole(BODY[type] as Field<BodyOf<T>>, body)
