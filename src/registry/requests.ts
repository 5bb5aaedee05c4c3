/**
 * How a stranger who knows only a name writes to its owner: a request, signed by the stranger and sealed for the owner, lies in a
 * queue at the relays until the owner empties it. The queue follows from the owner's secret, so a restored device finds it.
 */
import { bytesEq, dec, enc, gConcat, hex, unhex } from '../base/bytes.ts'
import {
  address_to_account, aeadSeal, aeadTryOpen, ed25519Public, ed25519Sign, ed25519Verify, grindHolds, hkdfSha256, kemPublic, randomBytes, x25519Public,
} from '../core/index.ts'
import { decode, encode, fixed, record } from '../wire/index.ts'
import { constant, n16, n64, query, sized, type Query } from '../wire/names/index.ts'
import { agree, keyFor, type StemSecret } from './cells.ts'
import { digest, T0 } from './hashes.ts'
import { demand } from './refusal.ts'

type Request = Extract<Query, { kind: 'Request' }>
type Drain = Extract<Query, { kind: 'Drain' }>

const HOUR = 3600
/** Of every request, whatever its owner asks: relays keep so many for so long. */
export const LEAST_REQUEST_BITS = 18
export const MOST_REQUEST_BITS = 32
/** An owner may be away for as long as relays keep what came. */
export const KEEP_REQUEST_S = 40 * 86_400
/** Relays count in days, so some requests lie there for almost a day more. */
const LATEST_S = KEEP_REQUEST_S + 86_400
/** Relays bear a stranger's clock that is an hour ahead, and an owner's that is two behind: whatever they give must open. */
const EARLIEST_S = 3 * HOUR
export const MAX_TEXT = 1000

/** The core signs nothing else as a request. */
const TAG = enc('zelna/intro/v1/req')
const ZERO = new Uint8Array(12)
const CONTENT = 5632
const NONE = new Uint8Array(64)

const statement = record({ tag: constant(TAG), queue: fixed(16), time: n64, nonce: fixed(16), card: sized(n16, 4200), text: sized(n16, 4 * MAX_TEXT) })
const content = record({ statement: sized(n16, CONTENT), signature: fixed(64) })

export const queueOf = (drainKey: Uint8Array): Uint8Array => digest('queue', drainKey).slice(0, 16)
export const hourOf = (time: number): number => Math.floor(time / HOUR) * HOUR

// The owner

export interface RequestKeys {
  queue: Uint8Array
  secret: StemSecret
  drain: { seed: Uint8Array; key: Uint8Array }
  /** What the name's record shows. */
  cap: RequestCap
}

export interface RequestCap {
  drain_pk: string
  /** X25519, then ML-KEM. */
  intro_kem_pk: string
  pow_bits: number
  /** Seconds since the registry's beginning. */
  not_after: number
}

export function requestKeys(seed: Uint8Array, { bits, notAfter }: { bits: number; notAfter: number }): RequestKeys {
  const all = hkdfSha256(seed, digest('requests'), new Uint8Array(0), 128)
  const secret = { agreement: all.slice(0, 32), kem: all.slice(32, 96) }
  const drainSeed = all.slice(96)
  all.fill(0)
  const key = ed25519Public(drainSeed)
  return {
    queue: queueOf(key), secret, drain: { seed: drainSeed, key },
    cap: {
      drain_pk: hex(key), intro_kem_pk: hex(gConcat(x25519Public(secret.agreement), kemPublic(secret.kem))), pow_bits: bits, not_after: notAfter - T0,
    },
  }
}

/** Takes what lies in the queue at one relay, and lets go of what came before. */
export function sealDrain({ queue, drain: { seed, key } }: RequestKeys, row: Uint8Array, now: number, bits: number, done: Uint8Array[]): Drain {
  const unsigned: Drain = { kind: 'Drain', queue, key, hour: hourOf(now), bits, done, signature: NONE }
  return { ...unsigned, signature: ed25519Sign(seed, key, drainStatement(unsigned, row)) }
}

const drainStatement = (drain: Drain, row: Uint8Array): Uint8Array => digest('drain', encode(query, drain).subarray(0, -64), row)

/** For the relay that it names. */
export const isDrain = (drain: Drain, row: Uint8Array): boolean =>
  bytesEq(queueOf(drain.key), drain.queue) && drain.bits <= MOST_REQUEST_BITS && ed25519Verify(drain.key, drain.signature, drainStatement(drain, row))

export interface OpenRequest {
  id: Uint8Array
  /** The stranger's address, and the key that signed. */
  card: string
  signer: Uint8Array
  /** Unix seconds. */
  time: number
  nonce: Uint8Array
  text: string
}

/** Nothing for what does not open, or that nobody signed. */
export function openRequest({ queue, secret }: RequestKeys, bytes: Uint8Array, now: number): OpenRequest | undefined {
  try {
    const request = decode(query, bytes)
    if (request.kind !== 'Request') return undefined
    const { agreement, kem, sealed } = request
    const opened = aeadTryOpen(keyFor(secret, agreement, kem, gConcat(queue, agreement, kem)), ZERO, sealed)
    if (!opened) return undefined
    const { statement: signed, signature } = decode(content, opened)
    const { queue: into, time, nonce, card: cardBytes, text } = decode(statement, signed)
    const card = dec(cardBytes)
    const signer = address_to_account(card)
    const isHere = bytesEq(into, queue) && time <= now + EARLIEST_S && time > now - LATEST_S
    return isHere && ed25519Verify(signer, signature, signed)
      ? { id: requestId(bytes), card, signer, time, nonce: nonce.slice(), text: dec(text).slice(0, MAX_TEXT) } : undefined
  } catch {
    return undefined
  }
}

// The stranger

/** What the stranger's own key signs. */
export function requestToSign({ drain_pk }: RequestCap, card: string, text: string, now: number): Uint8Array {
  return encode(statement, {
    tag: undefined, queue: queueOf(unhex(drain_pk)), time: now, nonce: randomBytes(16), card: enc(card), text: enc(text.slice(0, MAX_TEXT)),
  })
}

export interface SealedRequest {
  /** The work is done over this, and found by the core's `work_grind`. */
  readonly work: Uint8Array
  readonly bits: number
  /** The same bytes may go to several relays. */
  finish(found: number): Uint8Array
}

export function sealRequest(cap: RequestCap, signed: Uint8Array, signature: Uint8Array, now: number, bits = 0): SealedRequest {
  const signer = address_to_account(dec(decode(statement, signed).card))
  demand(ed25519Verify(signer, signature, signed), 'intro', 'Sig')
  const wanted = Math.max(LEAST_REQUEST_BITS, cap.pow_bits, bits)
  demand(wanted <= MOST_REQUEST_BITS, 'intro', 'Work')
  const queue = queueOf(unhex(cap.drain_pk))
  const keys = unhex(cap.intro_kem_pk)
  const { clear, key } = agree({ agreement: keys.subarray(0, 32), kem: keys.subarray(32) }, queue)
  const whole = new Uint8Array(CONTENT)
  whole.set(encode(content, { statement: signed, signature }))
  const request: Request = {
    kind: 'Request', queue, hour: hourOf(now), work: 0, agreement: clear.slice(16, 48), kem: clear.slice(48), sealed: aeadSeal(key, ZERO, whole),
  }
  key.fill(0)
  return { work: requestWork(request), bits: wanted, finish: (work) => encode(query, { ...request, work }) }
}

// Relays

/** All of a request but the number that was found. */
export const requestWork = (request: Request): Uint8Array => digest('request/work', encode(query, { ...request, work: 0 }))
/** One envelope, one id, wherever it was laid. */
export const requestId = (bytes: Uint8Array): Uint8Array => digest('request', bytes).slice(0, 16)

/** How much work a request shows. */
export function requestBits(request: Request): number {
  const work = requestWork(request)
  let bits = 0
  while (bits < MOST_REQUEST_BITS && grindHolds(work, bits + 1, request.work)) bits++
  return bits
}
