/** What a payment's proof speaks of, as whoever pays and every relay must read it alike. */
import { bytesEq } from '../../base/bytes.ts'
import { sha256 } from '../../core/index.ts'
import { encode, type ValueOf } from '../../wire/index.ts'
import { unproved, type claimPayment } from '../../wire/names/index.ts'
import { digest } from '../hashes.ts'
import { isNumber, numberOf } from './field.ts'

export type Payment = ValueOf<typeof claimPayment>

const NOBODY = new Uint8Array(32)

/** Binds the proof to this very payment, and to the name that it pays for: nobody can move it to another. */
export const contextOf = (chain: Uint8Array, payment: Omit<Payment, 'proofHash'>, name: Uint8Array = NOBODY, ownerKeyHash: Uint8Array = NOBODY): bigint =>
  numberOf(digest('pay', chain, encode(unproved, payment), name, ownerKeyHash)) >> 8n

/** The seven public numbers, in the circuit's order. */
export const publicNumbers = (notesRoot: Uint8Array, payment: Payment, context: bigint): bigint[] => [
  ...[notesRoot, payment.nullifier1, payment.nullifier2, payment.commitment1, payment.commitment2].map(numberOf),
  BigInt(payment.out), context,
]

/** Whether each number has its one form, and the two notes are two: a nullifier plus the field's order would spend a note twice. */
export const isInForm = (payment: Payment): boolean =>
  [payment.nullifier1, payment.nullifier2, payment.commitment1, payment.commitment2].every(isNumber)
  && !bytesEq(payment.nullifier1, payment.nullifier2)

/** Stands in the body, so the stamp and a claim's signature cover the proof. */
export const proofHash = (proof: Uint8Array): Uint8Array => sha256(proof)
