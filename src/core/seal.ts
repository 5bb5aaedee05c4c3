/**
 * Sealed sender: what a relay holds names the box it lies in and nobody else. Whoever opens a seal knows what its content
 * says of the sender, and nothing yet proves it.
 *
 * An envelope: the box id (16) | the form (1) | an X25519 key (32) [| the receiver's ML-KEM generation (4) | ciphertext
 * (1088)] | the sealed content | 16 bytes of tail. The tail is a bell tag outside the seal, or zeros inside it, so that the
 * two look alike.
 */
import { exactly, gConcat, NOTHING } from '../base/bytes.ts'
import { bigEndian, BOX_SIZE, boxOf, decode, encode, TAIL_SIZE } from '../wire/index.ts'
import type { Account } from './accounts.ts'
import {
  aeadSeal, aeadTryOpen, KEM_CIPHERTEXT_LENGTH, kemDecapsulate, kemEncapsulate, NONCE_LENGTH, randomBytes, TAG_LENGTH, x25519,
  x25519Public,
} from './binding.ts'
import { sealKey } from './key-schedule.ts'
import { withSecrets } from './secrets.ts'

const CLASSICAL = 1
const HYBRID = 2
const KEY_AT = BOX_SIZE + 1
const GENERATION_AT = KEY_AT + 32
const CIPHERTEXT_AT = GENERATION_AT + 4
const SEALED_AT = { [CLASSICAL]: GENERATION_AT, [HYBRID]: CIPHERTEXT_AT + KEM_CIPHERTEXT_LENGTH }

/** Each key seals one content, so the nonce has nothing to tell apart. */
const NONCE = new Uint8Array(NONCE_LENGTH)
const SILENT = new Uint8Array(TAIL_SIZE)
export interface Receiver {
  /** The agreement key. */
  dh: Uint8Array
  /** Empty: sealed classically. */
  pq: Uint8Array
  pqGeneration: number
}

/** A peer keeps its ML-KEM keys for weeks, so one learned within six days is certain to open. */
const PQ_FRESH_MS = 518_400_000

/** Hybrid only with a fresh key. A time in the future counts as stale: the clock was wrong then or is now. */
export function receiverNow(dh: Uint8Array, pq: Uint8Array, pqGeneration: number, learnedMs: number, nowMs: number): Receiver {
  const age = nowMs - learnedMs
  return { dh, pq: age >= 0 && age < PQ_FRESH_MS ? pq : NOTHING, pqGeneration }
}

/** Sealed anew at every call: two seals of one content have nothing in common. */
export function seal(box: Uint8Array, content: Uint8Array, to: Receiver, bell: Uint8Array = NOTHING): Uint8Array {
  return withSecrets((keep) => {
    const hybrid = to.pq.length > 0
    const eph = keep(randomBytes(32))
    const shared = [keep(x25519(eph, to.dh))]
    const clear = [Uint8Array.of(hybrid ? HYBRID : CLASSICAL), x25519Public(eph)]
    if (hybrid) {
      const kem = kemEncapsulate(to.pq)
      shared.unshift(keep(kem.shared))
      clear.push(encode(bigEndian(4), to.pqGeneration), kem.ciphertext)
    }
    const head = gConcat(...clear)
    const key = sealKey(hybrid, shared, head, to.dh, keep)
    const padded = keep(gConcat(content, bell.length ? NOTHING : SILENT))
    return gConcat(exactly(box, BOX_SIZE, 'box'), head, aeadSeal(key, NONCE, padded, box), bell)
  })
}

/** Where the sealed part begins, or an error for bytes that are no envelope. */
export function sealedAt(envelope: Uint8Array): number {
  const at = SEALED_AT[envelope[BOX_SIZE] as keyof typeof SEALED_AT]
  if (!at || envelope.length < at + TAG_LENGTH) throw new Error('core: not an envelope')
  return at
}

export interface Unsealed {
  /** What was sealed, perhaps with zeros behind it. */
  content: Uint8Array
  /** The envelope without a tail outside the seal: the same for every copy, whatever became of the tail. */
  canonical: Uint8Array
}

/** Throws for an envelope to somebody else, a changed one, and one sealed to a generation no longer kept. */
export function unseal(account: Account, envelope: Uint8Array): Unsealed {
  const at = sealedAt(envelope)
  const box = boxOf(envelope)
  const head = envelope.subarray(BOX_SIZE, at)
  return withSecrets((keep) => {
    const hybrid = envelope[BOX_SIZE] === HYBRID
    const shared = [keep(x25519(account.agreementSecret, envelope.subarray(KEY_AT, GENERATION_AT)))]
    if (hybrid) {
      const prekey = account.prekey(decode(bigEndian(4), envelope.subarray(GENERATION_AT)))
      if (!prekey) throw new Error('core: sealed to a key no longer kept')
      shared.unshift(keep(kemDecapsulate(prekey.pqSeed, envelope.subarray(CIPHERTEXT_AT, at))))
    }
    const key = sealKey(hybrid, shared, head, account.agreement, keep)
    // Nothing tells from outside whether the tail is a bell tag: first as if not, then without it.
    for (const end of [envelope.length, envelope.length - TAIL_SIZE]) {
      const content = end > at ? aeadTryOpen(key, NONCE, envelope.subarray(at, end), box) : undefined
      if (content) return { content, canonical: envelope.subarray(0, end) }
    }
    throw new Error('core: envelope does not open')
  })
}
