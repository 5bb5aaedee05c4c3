/**
 * Codes: bytes as text that people copy, read out and type. The first four letters say what it is, the last ones find slips.
 * Letters that look alike count as one, so do blanks, dashes and case.
 */
import { bytesEq, gConcat } from '../base/bytes.ts'
import { digest } from './hashes.ts'
import { Refusal } from './refusal.ts'

const LETTERS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const KIND = 4
const CHECK = 4
const MOST = 200

const checkOf = (kind: string, payload: Uint8Array): Uint8Array => digest(`code ${kind}`, payload).subarray(0, CHECK)
const plain = (typed: string): string => typed.replace(/[\s-]/g, '').toUpperCase().replace(/^(Z[A-Z])[IL]/, (_all, family: string) => `${family}1`)

/** `kind`: four letters, such as "ZV1A". */
export const writeText = (kind: string, payload: Uint8Array): string => kind + toLetters(gConcat(payload, checkOf(kind, payload)))

/** `sizeOf` gives the length of a kind's payload, or nothing for what is none of the expected kinds. */
export function readText(typed: string, sizeOf: (kind: string) => number | undefined): { kind: string; payload: Uint8Array } {
  const text = plain(typed)
  const kind = text.slice(0, KIND)
  const size = text.length > MOST ? undefined : sizeOf(kind)
  if (size === undefined) throw new Refusal('code', 'Prefix')
  if (text.length !== KIND + Math.ceil(((size + CHECK) * 8) / 5)) throw new Refusal('code', 'Length')
  const bytes = fromLetters(text.slice(KIND).replace(/O/g, '0').replace(/[IL]/g, '1'))
  const payload = bytes.subarray(0, -CHECK)
  if (!bytesEq(bytes.subarray(-CHECK), checkOf(kind, payload))) throw new Refusal('code', 'Checksum')
  return { kind, payload }
}

/** As screens show it. */
export const grouped = (code: string): string => [code.slice(0, KIND), ...(code.slice(KIND).match(/.{1,6}/g) ?? [])].join('-')

/** Whether two texts are the same code. */
export const isSameCode = (a: string, b: string): boolean => plain(a) === plain(b)

function toLetters(bytes: Uint8Array): string {
  let out = ''
  let held = 0
  let bits = 0
  for (const byte of bytes) {
    held = (held << 8) | byte
    for (bits += 8; bits >= 5; held &= (1 << bits) - 1) out += LETTERS[held >> (bits -= 5)]
  }
  return bits ? out + LETTERS[held << (5 - bits)] : out
}

function fromLetters(text: string): Uint8Array {
  const out = new Uint8Array(Math.floor((text.length * 5) / 8))
  let held = 0
  let bits = 0
  let at = 0
  for (const letter of text) {
    const value = LETTERS.indexOf(letter)
    if (value < 0) throw new Refusal('code', 'Chars')
    held = (held << 5) | value
    if ((bits += 5) < 8) continue
    out[at++] = held >> (bits -= 8)
    held &= (1 << bits) - 1
  }
  // Bits behind the last byte: one code would have several texts.
  if (held) throw new Refusal('code', 'Checksum')
  return out
}
