/** Money as text: what people copy, read out and print. Letters that look alike count as one, so do blanks, dashes and case. */
import { bytesEq, gConcat } from '../../base/bytes.ts'
import { bigEndian, encode, fixed, record, type Field, type ValueOf } from '../../wire/index.ts'
import { decodeWhole } from '../../wire/names/index.ts'
import { digest, NET } from '../hashes.ts'
import { Refusal } from '../refusal.ts'

const LETTERS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'
const CHECK = 4
const MOST = 200

const amount = bigEndian(8)
const hash = fixed(32)

const FORMS = {
  /** Where somebody wants to be paid. */
  A: record({ owner: hash, view: fixed(16) }),
  /** Money itself: whoever has it can take it. */
  B: record({ seed: hash, v: amount }),
  /** Where a relay's income goes, bound by the operator's paper key. */
  P: record({ address: hash, bond: fixed(16) }),
  /** How to find one payment. */
  Q: record({ owner: hash, rho: hash, v: amount }),
  /** What binds reward addresses. It stands on paper alone. */
  K: record({ seed: fixed(16) }),
} as const
export type CodeKind = keyof typeof FORMS
export type CodeOf<K extends CodeKind> = ValueOf<(typeof FORMS)[K]>

const checkOf = (kind: CodeKind, payload: Uint8Array): Uint8Array => digest(`code ${kind}`, payload).subarray(0, CHECK)

export function writeCode<K extends CodeKind>(kind: K, value: CodeOf<K>): string {
  const payload = gConcat(Uint8Array.of(NET), encode(FORMS[kind] as Field<CodeOf<K>>, value))
  return `ZV1${kind}${toLetters(gConcat(payload, checkOf(kind, payload)))}`
}

function take(typed: string): { kind: CodeKind; payload: Uint8Array } {
  const text = typed.replace(/[\s-]/g, '').toUpperCase()
  const kind = text[3] as CodeKind
  if (text.length > MOST || !text.startsWith('ZV1') || !Object.hasOwn(FORMS, kind)) throw new Refusal('code', 'Prefix')
  if (text.length !== 4 + Math.ceil(((1 + FORMS[kind].least + CHECK) * 8) / 5)) throw new Refusal('code', 'Length')
  const bytes = fromLetters(text.slice(4).replace(/O/g, '0').replace(/[IL]/g, '1'))
  const payload = bytes.subarray(0, -CHECK)
  if (!bytesEq(bytes.subarray(-CHECK), checkOf(kind, payload))) throw new Refusal('code', 'Checksum')
  if (payload[0] !== NET) throw new Refusal('code', 'Net')
  return { kind, payload: payload.subarray(1) }
}

/** Raises for what is no code of this network. */
export const codeKind = (text: string): CodeKind => take(text).kind

export function readCode<K extends CodeKind>(kind: K, text: string): CodeOf<K> {
  const found = take(text)
  if (found.kind !== kind) throw new Refusal('wallet', found.kind === 'P' ? 'RewardAddress' : found.kind === 'B' ? 'GiftCode' : 'WrongCode')
  return decodeWhole(FORMS[kind] as Field<CodeOf<K>>, found.payload)
}

/** Twenty digits that two people compare before money moves: a code that somebody exchanged on the way has others. */
export function checkDigits(code: CodeOf<'A'>): string {
  const bytes = digest('digits', encode(FORMS.A, code)).subarray(0, 16)
  const number = bytes.reduce((sum, byte) => sum * 256n + BigInt(byte), 0n)
  return (number % 10n ** 20n).toString().padStart(20, '0')
}

/** As screens show it. */
export const grouped = (code: string): string => [code.slice(0, 4), ...(code.slice(4).match(/.{1,6}/g) ?? [])].join('-')

/** Whether two texts are the same code. */
export const isSameCode = (a: string, b: string): boolean => {
  const [one, other] = [a, b].map((text) => text.replace(/[\s-]/g, '').toUpperCase())
  return one === other
}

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
