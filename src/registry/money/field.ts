/**
 * Numbers of payments, and the hash that their circuit knows. The page and relays hash notes with it all the time; the
 * library that proves would do, at sixteen megabytes.
 */
import { CONSTANTS } from './constants.ts'

/** The field's order. A number plus this passes for the same one: whatever comes from outside must lie below it. */
export const ORDER = 0x40000000000000000000000000000000224698fc094cf91b992d30ed00000001n

const numbers = CONSTANTS.match(/\w{64}/g)!.map((digits) => BigInt(`0x${digits}`))
const MATRIX = numbers.slice(0, 9) as [bigint, bigint, bigint, bigint, bigint, bigint, bigint, bigint, bigint]
const ROUNDS = numbers.slice(9)

function seventh(x: bigint): bigint {
  const square = (x * x) % ORDER
  const fourth = (square * square) % ORDER
  return (((fourth * square) % ORDER) * x) % ORDER
}

/** Highest byte first, as entries carry them. */
export function numberOf(bytes: Uint8Array): bigint {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  let number = 0n
  for (let at = 0; at < bytes.length; at += 8) number = (number << 64n) | view.getBigUint64(at)
  return number
}

export function bytesOf(number: bigint): Uint8Array {
  const bytes = new Uint8Array(32)
  const view = new DataView(bytes.buffer)
  for (let at = 24; at >= 0; at -= 8, number >>= 64n) view.setBigUint64(at, number & 0xffff_ffff_ffff_ffffn)
  return bytes
}

/** Whether 32 bytes from outside may stand for a number at all. */
export const isNumber = (bytes: Uint8Array): boolean => {
  const number = numberOf(bytes)
  return number > 0n && number < ORDER
}

export function poseidon(input: readonly bigint[]): bigint {
  let a = 0n
  let b = 0n
  let c = 0n
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8] = MATRIX
  for (let at = 0; at === 0 || at < input.length; at += 2) {
    a += input[at] ?? 0n
    b += input[at + 1] ?? 0n
    for (let i = 0; i < ROUNDS.length; i += 3) {
      const x = seventh(a)
      const y = seventh(b)
      const z = seventh(c)
      a = (m0 * x + m1 * y + m2 * z + ROUNDS[i]!) % ORDER
      b = (m3 * x + m4 * y + m5 * z + ROUNDS[i + 1]!) % ORDER
      c = (m6 * x + m7 * y + m8 * z + ROUNDS[i + 2]!) % ORDER
    }
  }
  return a
}

/** Each use of the hash has a word of its own, so nothing made for one serves another. */
function hashFor(use: string): (...input: bigint[]) => bigint {
  const word = [...use].reduceRight((number, letter) => number * 256n + BigInt(letter.charCodeAt(0)), 0n)
  return (...input) => poseidon([word, 0n, ...input])
}

export const owner = hashFor('owner')
export const address = hashFor('address')
export const commitment = hashFor('note')
export const nullifier = hashFor('nullifier')
/** A note's number in the log, and apart from that whether it is a real one: a dummy never has a real note's nullifier. */
export const placeOf = (index: number, isReal: boolean): bigint => BigInt(index) + (isReal ? 1n << 32n : 0n)
export const node = (left: bigint, right: bigint): bigint => poseidon([left, right])
