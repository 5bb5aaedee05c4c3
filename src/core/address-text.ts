/**
 * Address texts: what an address of each kind carries, and its two written forms.
 *
 * The current form is one run of symbols: a byte with the version (high four bits) and the kind (low four), what the kind
 * carries, and the first 4 bytes of a labelled SHA-256 over all before. Version and checksum keep their places in every
 * later version, so an old client can tell a newer address from a damaged one.
 *
 * The legacy forms name their kind in a prefix and write a queue as a second half behind "#" or "~". They are read, and
 * written for internal use only.
 */
import { baseOf, decodeBundle, encodeBundle } from '../wire/index.ts'
import { gConcat } from '../base/bytes.ts'
import { Base32 } from './base32.ts'
import { sha256 } from './binding.ts'
import { bundleHolds } from './bundles.ts'
import { LABELS } from './labels.ts'

export type ContactKind = 'ident' | 'contact' | 'xcontact'
export type AddressKind = ContactKind | 'channel' | 'locator'
export type AddressError = 'damaged' | 'newer' | 'notaddr' | 'toolong'

/** The body of each kind:
 *    ident     identity key 32
 *    contact   identity key 32, queue id 16, write token 16, flags 1 (bit 0: proof of work required)
 *    xcontact  queue id 16, write token 16, flags 1, base prekey bundle, which names the identity
 *    channel   signing key 32, read seed 32, name
 *    locator   channel id 16, signing key 32, name */
export interface Address {
  readonly kind: AddressKind
  readonly body: Uint8Array
  readonly legacy: boolean
}

const VERSION = 1
const NUMBERS = { ident: 1, contact: 2, xcontact: 3, channel: 4, locator: 5 } as const
const KINDS = Object.entries(NUMBERS) as [AddressKind, number][]
const CHECK_SIZE = 4
/** "ident", the shortest: 37 bytes. Anything shorter is no address, whatever its symbols. */
export const LEAST_SYMBOLS = 60
export const MOST_SYMBOLS = 4096
const MOST_NAME_BYTES = 256

/** From a sheet of paper people type letters that no address has. */
const symbols = new Base32('0123456789ABCDEFGHJKMNPQRTUVWXYZ', { O: '0', I: '1', L: '1', S: '5' })
const legacySymbols = new Base32('0123456789ABCDEFGHJKMNPQRSTVWXYZ', { O: '0', I: '1', L: '1' })

const check = (bytes: Uint8Array): Uint8Array => sha256(LABELS.addressCheck, bytes).subarray(0, CHECK_SIZE)

export function writeAddress(kind: AddressKind, body: Uint8Array): string {
  const head = gConcat(Uint8Array.of((VERSION << 4) | NUMBERS[kind]), body)
  return symbols.encode(gConcat(head, check(head)))
}

/** A body whose checksum held may still be nonsense: anybody can compute the checksum. */
function bodyHolds(kind: AddressKind, body: Uint8Array): boolean {
  const named = (fixed: number) => body.length >= fixed && body.length <= fixed + MOST_NAME_BYTES && isText(body.subarray(fixed))
  switch (kind) {
    case 'ident': return body.length === 32
    case 'contact': return body.length === 65
    case 'xcontact': return isBase(body.subarray(33))
    case 'channel': return named(64)
    case 'locator': return named(48)
    default: return kind satisfies never
  }
}

function isText(bytes: Uint8Array): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    return true
  } catch {
    return false
  }
}

/** A signed base and nothing behind it. */
function isBase(bytes: Uint8Array): boolean {
  try {
    const bundle = decodeBundle(bytes)
    return encodeBundle(baseOf(bundle)).length === bytes.length && bundleHolds(bundle)
  } catch {
    return false
  }
}

/** One address and nothing around it but white space. */
export function readAddress(text: string): Address | AddressError {
  const trimmed = text.trim()
  if (trimmed.startsWith('ZELNA')) return readLegacy(trimmed)
  if (trimmed.length > MOST_SYMBOLS) return /^[0-9A-Z]+$/i.test(trimmed) ? 'toolong' : 'notaddr'
  if (trimmed.length < LEAST_SYMBOLS || !/^[0-9A-Z]+$/i.test(trimmed)) return 'notaddr'

  const bytes = symbols.decode(trimmed.toUpperCase())
  if (!bytes) return 'damaged'
  const head = bytes.subarray(0, -CHECK_SIZE)
  if (!endsWith(bytes, check(head))) return 'damaged'
  const kind = KINDS.find(([, number]) => number === (head[0]! & 15))?.[0]
  if (head[0]! >> 4 !== VERSION || !kind) return 'newer'
  const body = head.subarray(1)
  return bodyHolds(kind, body) ? { kind, body, legacy: false } : 'damaged'
}

const endsWith = (bytes: Uint8Array, end: Uint8Array) => end.every((byte, i) => bytes[bytes.length - end.length + i] === byte)

// Legacy forms: prefix, then the body and a checksum that covers the prefix too.

const LEGACY = { ident: 'ZELNA1', queue: 'ZELNAQ1', xcontact: 'ZELNAX1', channel: 'ZELNAC1', locator: 'ZELNAL1' } as const
type LegacyPart = keyof typeof LEGACY

const legacyCheck = (part: LegacyPart, body: Uint8Array) => check(gConcat(new TextEncoder().encode(LEGACY[part]), body))

export function writeLegacy(part: LegacyPart, body: Uint8Array): string {
  return LEGACY[part] + legacySymbols.encode(gConcat(body, legacyCheck(part, body)))
}

function readLegacyPart(text: string): { part: LegacyPart; body: Uint8Array } | AddressError {
  const part = (Object.keys(LEGACY) as LegacyPart[]).find((name) => text.startsWith(LEGACY[name]))
  if (!part) return 'notaddr'
  const written = text.slice(LEGACY[part].length)
  if (!/^[0-9A-Z]+$/i.test(written)) return 'notaddr'
  const bytes = legacySymbols.decode(written.toUpperCase())
  if (!bytes || bytes.length < CHECK_SIZE) return 'damaged'
  const body = bytes.subarray(0, -CHECK_SIZE)
  return endsWith(bytes, legacyCheck(part, body)) ? { part, body } : 'damaged'
}

function readLegacy(text: string): Address | AddressError {
  if (text.length > MOST_SYMBOLS) return 'toolong'
  const [first, second, ...more] = text.split(/[#~]/)
  if (more.length) return 'notaddr'
  const head = readLegacyPart(first!)
  if (typeof head === 'string') return head
  if (second === undefined) {
    if (head.part === 'queue') return 'notaddr'
    return bodyHolds(head.part, head.body) ? { kind: head.part, body: head.body, legacy: true } : 'damaged'
  }
  const queue = readLegacyPart(second)
  if (typeof queue === 'string') return queue
  if (head.part !== 'ident' || queue.part !== 'queue') return 'notaddr'
  const body = gConcat(head.body, queue.body)
  return bodyHolds('contact', body) ? { kind: 'contact', body, legacy: true } : 'damaged'
}
