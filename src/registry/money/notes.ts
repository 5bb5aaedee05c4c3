/**
 * What money is made of. A note is an amount and an address; the log shows only the hash of both, and beside it the sealed
 * words by which its owner finds and opens it. An address is made from an owner's key and a number of its own, so no two notes
 * look alike, and whoever pays learns neither the key that spends nor any other note.
 */
import { enc, gConcat } from '../../base/bytes.ts'
import { aeadSeal, aeadTryOpen, hkdfSha256 } from '../../core/index.ts'
import { bigEndian, decode, encode, fixed, record, u8, type Field } from '../../wire/index.ts'
import { digest } from '../hashes.ts'
import { address, bytesOf, commitment, isNumber, nullifier, numberOf, owner, placeOf } from './field.ts'

export const SEALED_SIZE = 122
const KIND = { public: 1, sealed: 2 } as const
const MARK = 8
/** Bytes. */
export const MEMO_SIZE = 88
const NONCE = new Uint8Array(12)

/** A number of 254 bits: below the field's order in any case. */
const secretNumber = (bytes: Uint8Array): Uint8Array => {
  const cut = bytes.slice()
  cut[0]! &= 0x3f
  return cut
}

/** Everything of an account's money follows from its one secret, for one chain. Each use has a word of its own. */
export const derive = (master: Uint8Array, chain: Uint8Array, use: string, ...parts: Uint8Array[]): Uint8Array =>
  hkdfSha256(master, chain, [enc(`zelna money ${use}`), ...parts], 32)

/** What a payer has to know of whoever is paid. */
export interface Payee {
  /** Of the key that spends. */
  owner: Uint8Array
  /** Opens the words beside the note; both sides know it. */
  view: Uint8Array
}
/** The payee's own half. */
export interface Purse extends Payee {
  nk: Uint8Array
}

export function purse(seed: Uint8Array): Purse {
  const nk = secretNumber(digest('spend', seed))
  return { nk, owner: bytesOf(owner(numberOf(nk))), view: digest('view', seed).slice(0, 16) }
}

export interface Note {
  v: number
  rho: Uint8Array
  memo: Uint8Array
}
export interface Output {
  v: number
  /** Which only whoever is paid, and whoever pays, can know. */
  rho?: Uint8Array
  address: Uint8Array
  commitment: Uint8Array
  sealed: Uint8Array
}

/** Anybody can write words beside their payment, and every wallet reads them: what says nothing stops none of them. */
function wordsOf<T>(form: Field<T>, bytes: Uint8Array): T | undefined {
  try {
    return decode(form, bytes)
  } catch {
    return undefined
  }
}

const content = record({ v: bigEndian(8), length: u8, memo: fixed(MEMO_SIZE) })

/** Follows from payee, amount and memo alone: whoever paid can show later what they paid. */
export function payTo(to: Payee, v: number, memo: Uint8Array): Output {
  if (memo.length > MEMO_SIZE) throw new RangeError('a memo of 88 bytes at most')
  const plain = encode(content, { v, length: memo.length, memo: gConcat(memo, new Uint8Array(MEMO_SIZE - memo.length)) })
  const place = addressFor(to, plain)
  const committed = bytesOf(commitment(BigInt(v), numberOf(place)))
  const sealed = aeadSeal(sealKey(to, committed), NONCE, plain)
  return { v, rho: rhoFor(to, plain), address: place, commitment: committed, sealed: gConcat(Uint8Array.of(KIND.sealed), markOf(to, committed), sealed) }
}

/** What the log shows of a payment whose receipt says these. */
export const noteOf = (ownerKey: Uint8Array, rho: Uint8Array, v: number): Uint8Array =>
  bytesOf(commitment(BigInt(v), address(numberOf(ownerKey), numberOf(rho))))

const rhoFor = (to: Payee, plain: Uint8Array): Uint8Array => secretNumber(digest('rho', to.view, to.owner, plain))
const addressFor = (to: Payee, plain: Uint8Array): Uint8Array => bytesOf(address(numberOf(to.owner), numberOf(rhoFor(to, plain))))
const sealKey = (to: Payee, committed: Uint8Array): Uint8Array => digest('note key', to.view, to.owner, committed)

/** Whoever looks for notes compares this first: one short hash, and none of the others can be told by it. */
export const markOf = (to: { view: Uint8Array }, committed: Uint8Array): Uint8Array => digest('mark', to.view, committed).subarray(0, MARK)
export const isMarked = (sealed: Uint8Array, mark: Uint8Array): boolean => sealed[0] === KIND.sealed && mark.every((byte, i) => sealed[1 + i] === byte)

/** Nothing unless the words open and say just what was committed to: anybody can write words. */
export function openNote(to: Payee, committed: Uint8Array, sealed: Uint8Array): Note | undefined {
  const plain = aeadTryOpen(sealKey(to, committed), NONCE, sealed.subarray(1 + MARK))
  const words = plain && wordsOf(content, plain)
  if (!words) return undefined
  const { v, length, memo } = words
  const holds = numberOf(committed) === commitment(BigInt(v), numberOf(addressFor(to, plain)))
  return holds ? { v, rho: rhoFor(to, plain), memo: memo.slice(0, length) } : undefined
}

/** Notes that relays make, of refunds, grants and income: amount and address stand there for all to see. */
const shown = record({ kind: u8, v: bigEndian(8), address: fixed(32), room: fixed(SEALED_SIZE - 41) })

export function publicNote(v: number, to: Uint8Array): Output {
  const committed = bytesOf(commitment(BigInt(v), numberOf(to)))
  return { v, address: to, commitment: committed, sealed: encode(shown, { kind: KIND.public, v, address: to, room: new Uint8Array(SEALED_SIZE - 41) }) }
}

/** Where money comes in public: an address of one's own for each refund and reward. */
export function publicAddress(seed: Uint8Array): { nk: Uint8Array; rho: Uint8Array; address: Uint8Array } {
  const nk = secretNumber(digest('spend', seed))
  const rho = secretNumber(digest('place', seed))
  return { nk, rho, address: bytesOf(address(owner(numberOf(nk)), numberOf(rho))) }
}

/** Nothing for a sealed note, and for one whose commitment says something else. */
export function readPublic(committed: Uint8Array, sealed: Uint8Array): { v: number; address: Uint8Array } | undefined {
  const words = sealed[0] === KIND.public && wordsOf(shown, sealed)
  if (!words) return undefined
  const { v, address: to } = words
  return isNumber(to) && numberOf(committed) === commitment(BigInt(v), numberOf(to)) ? { v, address: to } : undefined
}

export const nullifierOf = (nk: Uint8Array, rho: Uint8Array, index: number, isReal = true): Uint8Array =>
  bytesOf(nullifier(numberOf(nk), numberOf(rho), placeOf(index, isReal)))
