/**
 * The key schedule of sessions: every secret that two people share, and what it comes from. All of it is in this file.
 *
 * A begins, B owns the prekey bundle. Each has an identity (Ed25519, `sign`) and an agreement key (X25519, `dh`) that the
 * identity has signed; B's identity has also signed `prekey` (X25519) and `pq` (ML-KEM-768). `a | b` joins bytes of known
 * length, `[…]` may be absent, `H` is SHA-256, `HMAC` is HMAC-SHA-256, `HKDF(secret, salt, info)` is RFC 5869 with SHA-256,
 * `AEAD` is ChaCha20-Poly1305 (RFC 8439). Names in capitals are entries of labels.ts; each has one use.
 *
 *  Agreement: PQXDH. `eph` is fresh for each first contact.
 *    shared   = X25519(A.dh, B.prekey) | X25519(eph, B.dh) | X25519(eph, B.prekey) [| X25519(eph, B.oneTime)] [| KEM to B.pq]
 *    root, seed = HKDF(32 × FF | shared, none, AGREEMENT), 32 bytes each
 *    parties  = H(PARTIES | B.sign | B.dh | initial), where the initial, without its frame, holds A.sign, A.dh with its
 *               signature, eph, the ids of B's keys, the KEM ciphertext, A's own pq key and the session-control records
 *    Every frame authenticates `parties`: who changes a byte of the initial gets a session in which nothing opens.
 *
 *  Frames: Double Ratchet. A starts on `root` and B.prekey. A side steps when it sees a new ratchet key of the other.
 *    root, chain  = HKDF(X25519(own ratchet key, theirs), root, RATCHET), 32 bytes each
 *    message key  = HMAC(chain, 1)        next chain = HMAC(chain, 2)
 *    frame        = header | nonce | AEAD(message key, nonce, text, parties | header | beside)
 *    beside       = H(BESIDE | box id | sender, records and renewed key as they stand beside the frame); none in an initial
 *    The nonce is random although each message key serves once: if a device seals twice from one saved state, which a
 *    restored backup can do, the texts stay secret.
 *
 *  Mailboxes, from `seed`, which never changes while the session lives:
 *    session id   = H(SESSION ID | seed), 8 bytes
 *    direction    = HMAC(seed, DEPOSIT, MAIL or CONSTANT BOX | sender.sign | receiver.sign)
 *    box key of frame n = Ed25519 key from HMAC(direction, n as 8 bytes); the box id is a hash of its public half
 *    Decoy n is made in the same way, with a key in place of the direction that only the account has.
 *
 *  Sealed sender, around every frame and initial. `eph` is fresh for each seal. `head` is all that stands in clear before
 *  the sealed part: the form, eph [, the generation of the receiver's pq key, the KEM ciphertext].
 *    seal key     = HKDF([KEM to receiver.pq |] X25519(eph, receiver.dh), none, CLASSICAL or HYBRID SEAL | H(head | receiver.dh))
 *    sealed       = AEAD(seal key, zeros, content, box id); each key seals once
 *
 *  Proofs that relays see:
 *    acknowledgement key = H(ACKNOWLEDGEMENT | frame), 16 bytes: known to whoever has opened the seal; the tag is its hash
 *    bell tag     = HMAC(bell key, BELL | box id), 16 bytes; the receiver handed the bell key to the sender
 *  Proof that only the receiver can check, and could have made itself:
 *    route tag    = HMAC(X25519(A.dh, B.dh), REPLY ROUTE | A.sign | B.sign | eph | route | epoch), 16 bytes
 */
import { exactly, gConcat, NOTHING, u64be } from '../base/bytes.ts'
import { hkdfSha256, hmacSha256, sha256 } from './binding.ts'
import { LABELS } from './labels.ts'
import type { Keep } from './secrets.ts'

/** Keeps the input apart from any encoding of a curve point, as X3DH asks. */
const PREFIX = new Uint8Array(32).fill(0xff)

const halves = (both: Uint8Array): [Uint8Array, Uint8Array] => [both.subarray(0, 32), both.subarray(32)]

export function agreementKeys(shared: readonly Uint8Array[], keep: Keep): { root: Uint8Array; seed: Uint8Array } {
  const secret = keep(gConcat(PREFIX, ...shared))
  const [root, seed] = halves(keep(hkdfSha256(secret, NOTHING, LABELS.agreement, 64)))
  return { root, seed }
}

export const partiesDigest = (receiverSign: Uint8Array, receiverDh: Uint8Array, initial: Uint8Array): Uint8Array =>
  sha256(LABELS.parties, receiverSign, receiverDh, initial)

export function ratchetKeys(root: Uint8Array, shared: Uint8Array, keep: Keep): { root: Uint8Array; chain: Uint8Array } {
  const [next, chain] = halves(keep(hkdfSha256(shared, root, LABELS.ratchet, 64)))
  return { root: next, chain }
}

const MESSAGE = Uint8Array.of(1)
const CHAIN = Uint8Array.of(2)
export const messageKey = (chain: Uint8Array): Uint8Array => hmacSha256(chain, MESSAGE)
export const nextChain = (chain: Uint8Array): Uint8Array => hmacSha256(chain, CHAIN)

export const sessionId = (seed: Uint8Array): Uint8Array => sha256(LABELS.sessionId, seed).slice(0, 8)

/** Mailboxes of delivery v2, those of the first form, and the one box of sessions from before each frame had its own. */
const BOXES = { mail: LABELS.mailBoxes, deposit: LABELS.depositBoxes, constant: LABELS.constantBox }
export type BoxForm = keyof typeof BOXES

export function directionSecret(seed: Uint8Array, form: BoxForm, senderSign: Uint8Array, receiverSign: Uint8Array): Uint8Array {
  return hmacSha256(seed, BOXES[form], exactly(senderSign, 32, 'sender'), exactly(receiverSign, 32, 'receiver'))
}

export const boxSeed = (direction: Uint8Array, counter: number | bigint): Uint8Array => hmacSha256(direction, u64be(counter))

/** `shared`: the ML-KEM secret, if any, then that of X25519. */
export function sealKey(hybrid: boolean, shared: readonly Uint8Array[], head: Uint8Array, receiverDh: Uint8Array, keep: Keep): Uint8Array {
  const label = hybrid ? LABELS.hybridSeal : LABELS.classicalSeal
  return keep(hkdfSha256(keep(gConcat(...shared)), NOTHING, [label, sha256(head, receiverDh)], 32))
}

export const ackKey = (frame: Uint8Array): Uint8Array => sha256(LABELS.acknowledgement, frame).slice(0, 16)

export const bellTag = (bellKey: Uint8Array, box: Uint8Array): Uint8Array => hmacSha256(bellKey, LABELS.bell, box).slice(0, 16)

export function routeTag(
  shared: Uint8Array, senderSign: Uint8Array, receiverSign: Uint8Array, eph: Uint8Array, route: Uint8Array,
): Uint8Array {
  return hmacSha256(shared, LABELS.replyRoute, senderSign, receiverSign, eph, route).slice(0, 16)
}
