/** Money as text: what people copy, read out and print. */
import { gConcat } from '../../base/bytes.ts'
import { bigEndian, encode, fixed, record, type Field, type ValueOf } from '../../wire/index.ts'
import { decodeWhole } from '../../wire/names/index.ts'
import { readText, writeText } from '../codes.ts'
import { digest, NET } from '../hashes.ts'
import { Refusal } from '../refusal.ts'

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

const FAMILY = 'ZV1'

export const writeCode = <K extends CodeKind>(kind: K, value: CodeOf<K>): string =>
  writeText(FAMILY + kind, gConcat(Uint8Array.of(NET), encode(FORMS[kind] as Field<CodeOf<K>>, value)))

function take(typed: string): { kind: CodeKind; payload: Uint8Array } {
  const kindOf = (letters: string) => letters.replace(FAMILY, '') as CodeKind
  const { kind, payload } = readText(typed, (letters) =>
    letters.startsWith(FAMILY) && Object.hasOwn(FORMS, kindOf(letters)) ? 1 + FORMS[kindOf(letters)].least : undefined)
  if (payload[0] !== NET) throw new Refusal('code', 'Net')
  return { kind: kindOf(kind), payload: payload.subarray(1) }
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
