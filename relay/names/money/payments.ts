/** Payments as relays read them from entries, and whether their proofs hold. */
import { bytesEq } from '../../../src/base/bytes.ts'
import { contextOf, isInForm, isNumber, proofHash, publicNumbers, type Payment } from '../../../src/registry/money/index.ts'
import {
  claimPayment, decodeWhole, ENTRY, OWNER_AUTH_SIZE, PROOF_SIZE, readBody, readEntry,
} from '../../../src/wire/names/index.ts'
import { readClaim } from '../claim.ts'
import type { State } from '../state.ts'
import { isWellFormed } from './proofs.ts'

/** What an entry pays: a payment of its own, or a claim's. */
export function readPayment(frame: Uint8Array): Payment | undefined {
  const { type, body } = readEntry(frame)
  if (type === ENTRY.payment) return readBody(ENTRY.payment, body)
  if (type !== ENTRY.claim) return undefined
  const { payment } = readBody(ENTRY.claim, body)
  return payment.length ? decodeWhole(claimPayment, payment) : undefined
}

/** Of the names that cost anything, the cheapest. */
const leastPrice = ({ prices }: State['prices']): number => Math.min(...prices.filter((price) => price > 0))

/** All that a glance shows, dear things last. The proof itself is for `numbersOf` and the thread that checks. */
export function isPlausible(frame: Uint8Array, payment: Payment, state: State): boolean {
  const { auth } = readEntry(frame)
  const isClaim = frame[0] === ENTRY.claim
  const proof = proofIn(frame)
  if (auth.length !== PROOF_SIZE + (isClaim ? OWNER_AUTH_SIZE : 0) || !bytesEq(proofHash(proof), payment.proofHash)) return false
  const least = isClaim ? leastPrice(state.prices) : state.prices.fees[0]!
  return isInForm(payment) && state.line(payment.height) !== undefined && payment.out >= least
    && (!isClaim || isNumber(readClaim(frame).body.refund)) && isWellFormed(proof)
}

export const proofIn = (frame: Uint8Array): Uint8Array<ArrayBuffer> => new Uint8Array(readEntry(frame).auth.subarray(-PROOF_SIZE))

/** What the proof has to hold for; nothing when the block that it speaks of is too old. */
export function numbersOf(frame: Uint8Array, payment: Payment, state: State): bigint[] | undefined {
  const line = state.line(payment.height)
  if (!line) return undefined
  const context = frame[0] === ENTRY.claim
    ? contextOf(state.chain, payment, readClaim(frame).body.name, readClaim(frame).owner)
    : contextOf(state.chain, payment)
  return publicNumbers(line.notesRoot, payment, context)
}
