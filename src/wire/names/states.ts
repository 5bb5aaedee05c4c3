/** What the registry keeps of a name, and what its owner shows under it. */
import { fixed, list, record, u8, type ValueOf } from '../codec.ts'
import { hash, n32, n64, sized } from './fields.ts'

export const nameState = record({
  ownerKeyHash: hash,
  nextKeyHash: hash,
  /** The claim's commit id: tells one registration of a name from the next. */
  line: hash,
  created: n32,
  leaseUntil: n64,
  rotationSerial: n32,
  certificateSerial: n32,
  certificateEnd: n64,
  certificateTime: n64,
  rotationTime: n64,
  renewKeyHash: hash,
  /** Key hashes of those who may write its records. */
  lanes: list(hash, 4, u8),
  origin: fixed(56),
  hint: fixed(96),
})
export type NameState = ValueOf<typeof nameState>
export const MAX_NAME_STATE = 453

/** One version of one lane's record. The payload opens with the name's record key. */
export const nameRecord = record({
  index: hash,
  class: u8,
  serial: n32,
  lane: u8,
  revision: n32,
  /** Seconds since the registry's beginning. */
  slot: n32,
  nonce: fixed(24),
  payload: sized(n32, 16_400),
  auth: fixed(128),
})
export type NameRecord = ValueOf<typeof nameRecord>
