/** What the registry's state holds beside names: short-lived things that every relay must agree on, for they decide who gets a name. */
import { digest } from '../../src/registry/index.ts'
import { encode, list, optional, record, type ValueOf } from '../../src/wire/index.ts'
import { hash, n16, n32, n64, sized } from '../../src/wire/names/index.ts'

const rest = record({
  /** The last block carried out. */
  number: n32,
  id: hash,
  /** Line blocks of the last hour: stamps and payments are made over them. */
  lines: list(record({ height: n32, id: hash, slot: n64, notesRoot: hash }), 0xffff, n16),
  /** Claims of the last hour by their commit ids, also settled ones: each counts once. */
  claims: list(record({ id: hash, slot: n64 }), 2 ** 24, n32),
  /** Claims that are not settled, in the order of their places. */
  waiting: list(record({
    id: hash,
    frame: sized(n32, 0x20000),
    number: n32,
    /** The block with which its time for a key is over; 0 while its place is not final. */
    last: n32,
    key: optional(hash),
    /** What left the payer's notes for it, as its place became final. */
    paid: n64,
  }), 2 ** 20, n32),
  /** What each signer asked for last, by its static key. */
  rolls: list(record({ signer: hash, week: n32, slot: n64, frame: sized(n32, 0x20000) }), 0xffff, n16),
  pot: n64,
})
export type Rest = ValueOf<typeof rest>
export type Line = Rest['lines'][number]
export type WaitingClaim = Rest['waiting'][number]

export const restField = rest
export const writeRest = (value: Rest): Uint8Array => encode(rest, value)
export const restHash = (written: Uint8Array): Uint8Array => digest('rest', written)
