/** Vouchers, coins and the places where somebody takes them, as text; where somebody takes a name, and what a site's server offers. */
import { u64be } from '../../../base/bytes.ts'
import { ed25519Verify } from '../../../core/index.ts'
import { digest, NET, readText, Refusal, T0, writeText } from '../../../registry/index.ts'
import { encode, fixed, record, u8, type Field, type ValueOf } from '../../../wire/index.ts'
import { hash, n16, n32 } from '../../../wire/names/index.ts'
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
  /** A server that agreed to serve one domain, until then: seconds of the registry. Its key of the overlay signs that. */
  ZS1P: record({ ...begin, key: hash, port: n16, notAfter: n32, consent: fixed(64) }),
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

export interface Target {
  key: Uint8Array
  port: number
  notAfter: number
  consent: Uint8Array
  /** Of several servers the lowest `prio` is tried first, and among those a heavier one more often. */
  weight: number
  prio: number
}

export const consentTo = (mapKey: Uint8Array, port: number, notAfter: number): Uint8Array => digest('first/target', mapKey, u64be(port), u64be(notAfter))

/** The server of a domain, if it agreed to serve just this one and still does. `now`: Unix seconds. */
export function readTarget(text: string, mapKey: Uint8Array, now: number, weight = 10, prio = 1): Target {
  const code = readFirst(text)
  if (code.kind !== 'ZS1P') throw new Refusal('code', 'Kind')
  const { key, port, notAfter, consent } = code
  if (T0 + notAfter <= now || !ed25519Verify(key, consent, consentTo(mapKey, port, notAfter))) throw new Refusal('code', 'Consent')
  return { key, port, notAfter, consent, weight, prio }
}
