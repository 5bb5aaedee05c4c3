/** Vouchers, coins and the places where somebody takes them, as text; and the place where somebody takes a name. */
import { NET, readText, Refusal, writeText } from '../../../registry/index.ts'
import { encode, fixed, record, u8, type Field, type ValueOf } from '../../../wire/index.ts'
import { hash } from '../../../wire/names/index.ts'
import { whole } from './layouts.ts'

const VERSION = 1
const begin = { net: u8, version: u8 }

const FORMS = {
  /** Where a voucher may go. Nothing can be spent with it. */
  ZV1R: record({ ...begin, commitment: hash }),
  /** A coin. */
  ZV1M: record({ ...begin, key: hash }),
  /** A note: whoever has the text can spend it, as with cash. */
  ZV1N: record({ ...begin, nk: hash, rk: hash }),
  /** Where a name may go. */
  ZX1R: record({ ...begin, owner: hash, next: hash, hint: fixed(16) }),
} as const
type Forms = typeof FORMS
export type Kind = keyof Forms
export type Code = { [K in Kind]: { kind: K } & Omit<ValueOf<Forms[K]>, 'net' | 'version'> }[Kind]

export const writeFirst = <K extends Kind>(kind: K, value: Omit<ValueOf<Forms[K]>, 'net' | 'version'>, net: number = NET): string =>
  writeText(kind, encode(FORMS[kind] as Field<unknown>, { net, version: VERSION, ...value }))

/** Raises `Net` for a code of another network, and `Newer` for one that this version cannot read. */
export function readFirst(text: string, net: number = NET): Code {
  const { kind, payload } = readText(text, (kind) => (Object.hasOwn(FORMS, kind) ? FORMS[kind as Kind].least : undefined))
  const { net: own, version, ...value } = whole(FORMS[kind as Kind] as Field<{ net: number; version: number }>, payload, 'code')
  if (version > VERSION) throw new Refusal('code', 'Newer')
  if (own !== net) throw new Refusal('code', 'Net')
  return { kind, ...value } as unknown as Code
}
