/** What the disc code says: a contact, until when it holds, and where that contact can be reached. Signed by the contact. */
import { enc, dec, gConcat, hex, u16be, u64be, unhex } from '../../base/bytes.ts'
import { VERSION } from './frame.ts'

/** The core signs nothing else with this call, and nothing without this beginning. */
const DOMAIN = 'ZCCT/v1'
export const MAX_RELAYS = 2
const MAX_URL = 200
const KEY_BYTES = 32
export const SIG_BYTES = 64

export interface RelayHint {
  url: string
  /** 64 hex digits. */
  key: string
}
export interface ContactPayload {
  contact: string
  relays: readonly RelayHint[]
  /** In seconds since 1970; 0 for always. */
  expiresAt?: number
}

function sized(text: string): Uint8Array {
  const bytes = enc(text)
  if (bytes.length > 0xffff) throw new Error('ZCC1: text too long')
  return gConcat(u16be(bytes.length), bytes)
}

function hint({ url, key }: RelayHint): Uint8Array {
  if (enc(url).length > MAX_URL) throw new Error('ZCC1: relay url too long')
  const bytes = unhex(key)
  if (bytes.length !== KEY_BYTES) throw new Error('ZCC1: bad relay key')
  return gConcat(sized(url), bytes)
}

/** The bytes that the contact signs. */
export function zcc1Canonical({ contact, relays, expiresAt = 0 }: ContactPayload): Uint8Array {
  if (!contact || typeof contact !== 'string') throw new Error('ZCC1: contact required')
  if (relays.length > MAX_RELAYS) throw new Error('ZCC1: max 2 relays')
  const head = gConcat(enc(DOMAIN), Uint8Array.of(VERSION), u64be(expiresAt))
  return gConcat(head, sized(contact), Uint8Array.of(relays.length), ...relays.map(hint))
}

export interface DecodedPayload extends Required<ContactPayload> {
  version: number
  sig: Uint8Array
  /** What `sig` covers. Nobody has checked it yet. */
  canonical: Uint8Array
}

/** Raises on anything malformed. What follows the signature is ignored. */
export function decodeContactPayload(raw: Uint8Array): DecodedPayload {
  if (String.fromCharCode(...raw.subarray(0, DOMAIN.length)) !== DOMAIN) throw new Error('ZCC1: bad canonical domain')
  let at = DOMAIN.length
  const take = (length: number): Uint8Array => {
    if (at + length > raw.length) throw new Error('ZCC1: truncated payload')
    return raw.slice(at, (at += length))
  }
  const number = (length: number): number => take(length).reduce((value, byte) => value * 256 + byte, 0)

  const version = number(1)
  if (version !== VERSION) throw new Error('ZCC1: unsupported version')
  const expiresAt = number(8)
  const contact = dec(take(number(2)))
  const count = number(1)
  if (count > MAX_RELAYS) throw new Error('ZCC1: too many relays')
  const relays = Array.from({ length: count }, () => ({ url: dec(take(number(2))), key: hex(take(KEY_BYTES)) }))
  const canonical = raw.slice(0, at)
  return { version, expiresAt, contact, relays, sig: take(SIG_BYTES), canonical }
}
