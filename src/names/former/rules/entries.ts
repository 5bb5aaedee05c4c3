/** Entries of the first registry: a name is claimed in two of them, so that nobody who carries the first one learns which it is. */
import { gConcat, NOTHING } from '../../../base/bytes.ts'
import { digest, entryStatement, signAsOwner, type OwnerKey } from '../../../registry/index.ts'
import { encode, type Field } from '../../../wire/index.ts'
import { decodeWhole, writeEntry } from '../../../wire/names/index.ts'
import { BODIES, type BodyFor } from './layouts.ts'

type Bodied = keyof typeof BODIES

/** An entry is made for one network: after a new beginning it has to be signed anew. */
export function signed<T extends Bodied>(chain: Uint8Array, type: T, value: BodyFor<T>, owner: OwnerKey, proof: Uint8Array = NOTHING): Uint8Array {
  const body = encode(BODIES[type] as Field<BodyFor<T>>, value)
  return writeEntry({ type, body, auth: gConcat(signAsOwner(owner, entryStatement(chain, type, body)), proof) })
}

/** What no owner signs: a proof, or the coin's own secret, says enough. */
export const unsigned = <T extends Bodied>(type: T, value: BodyFor<T>, proof: Uint8Array = NOTHING): Uint8Array =>
  writeEntry({ type, body: encode(BODIES[type] as Field<BodyFor<T>>, value), auth: proof })

export const readBodyOf = <T extends Bodied>(type: T, body: Uint8Array): BodyFor<T> => decodeWhole(BODIES[type] as Field<BodyFor<T>>, body)

/** What a claim shows before its name: `refund` is where the voucher's worth comes back if somebody else was first. */
export const hidden = ({ index, tier, sigma, refund }: { index: Uint8Array; tier: number; sigma: Uint8Array; refund: Uint8Array }): Uint8Array =>
  digest('first/claim', index, Uint8Array.of(tier), sigma, refund)

/** What a renewal's work is done over. */
export const renewalKey = (owner: Uint8Array, mapKey: Uint8Array): Uint8Array => digest('first/renew', owner, mapKey)
