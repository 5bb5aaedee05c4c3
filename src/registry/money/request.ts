/** What a wallet hands to whoever proves: everything that the payment must not show. Wiped as soon as it was read. */
import { fixed, flag, record, u8, type ValueOf } from '../../wire/index.ts'
import { constant, hash, n32, n64 } from '../../wire/names/index.ts'

const spent = record({ v: n64, nk: hash, rho: hash, index: n32, isReal: flag, path: fixed(32 * 32) })
const made = record({ v: n64, address: hash })

export const payRequest = record({
  version: constant(Uint8Array.of(2)),
  /** Provers of shells look for it at this place. */
  net: u8,
  root: hash,
  ctx: hash,
  /** What leaves: the fee, or the price of a name. */
  out: n64,
  spent1: spent,
  spent2: spent,
  made1: made,
  made2: made,
})
export type PayRequest = ValueOf<typeof payRequest>
