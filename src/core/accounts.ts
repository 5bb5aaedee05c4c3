/**
 * The account: every key of one person on one device, as one opaque byte string. Whoever holds it is that person, so it
 * lives in the sealed vault and nowhere else.
 *
 *   offset  size
 *        0     4  "ZAC" and the version
 *        4    32  identity: Ed25519 seed           36  32  its public key, the person's address
 *       68    32  agreement: X25519 secret        100  32  its public key    132  64  its signature by the identity
 *      196    32  root of delivery queues, inbox and decoys
 *      228     8  time of the last rotation, ms
 *      236     4  id of the next one-time prekey
 *      240     1  number of signed prekeys, the current one first
 *      241     2  number of one-time prekeys
 *      243   132  a signed prekey: id 4, X25519 secret 32, public key 32, ML-KEM seed 64
 *        …    68  a one-time prekey: id 4, X25519 secret 32, public key 32
 *       -8     8  head of the SHA-256 over all before: a damaged account is refused, not half used
 *
 * Numbers are big-endian. Public keys are kept because making one costs more than reading it.
 */
import { NOTHING, u64be } from '../base/bytes.ts'
import { DAY_MS, now } from '../base/time.ts'
import { agreementStatement, inboxId, queueId } from '../wire/index.ts'
import { ed25519Public, ed25519Sign, fillRandom, hkdfSha256, kemPublic, sha256, x25519Public } from './binding.ts'
import { LABELS } from './labels.ts'

/** A first message built against a superseded prekey still opens for so many rotations: 8 weeks. */
export const SPK_KEEP = 8
export const SPK_ROTATE_MS = 7 * DAY_MS
/** More would never be handed out: a relay that always claims to be out of them must not make the account grow. */
const ONE_TIME_CEILING = 100
/** Several relays hand out of one pool, each on its own: a larger pool makes it rarer that two give away the same. */
const ONE_TIME_FIRST = 32

const MAGIC = Uint8Array.of(0x5a, 0x41, 0x43, 1)
const ROTATED_AT = 228
const NEXT_ONE_TIME = 236
const PREKEY_COUNT = 240
const ONE_TIME_COUNT = 241
const PREKEYS = 243
const PREKEY_SIZE = 132
const ONE_TIME_SIZE = 68
const CHECK_SIZE = 8

export interface Prekey {
  readonly id: number
  readonly secret: Uint8Array
  readonly publicKey: Uint8Array
  /** ML-KEM seed of the same generation. */
  readonly pqSeed: Uint8Array
}
export interface OneTimeKey {
  readonly id: number
  readonly secret: Uint8Array
  readonly publicKey: Uint8Array
}

/** An account opened for reading. Everything it gives is a view into the blob: good for this call, nothing to wipe. */
export class Account {
  readonly #view: DataView

  constructor(readonly blob: Uint8Array) {
    const end = blob.length - CHECK_SIZE
    const view = new DataView(blob.buffer, blob.byteOffset, blob.length)
    if (
      end < PREKEYS + PREKEY_SIZE || MAGIC.some((byte, i) => blob[i] !== byte)
      || end !== PREKEYS + blob[PREKEY_COUNT]! * PREKEY_SIZE + view.getUint16(ONE_TIME_COUNT) * ONE_TIME_SIZE
      || blob[PREKEY_COUNT] === 0
      || !sha256(blob.subarray(0, end)).subarray(0, CHECK_SIZE).every((byte, i) => blob[end + i] === byte)
    ) throw new Error('core: not a readable account')
    this.#view = view
  }

  /** The identity key: public, 32 bytes. */
  get identity(): Uint8Array { return this.blob.subarray(36, 68) }
  get identitySeed(): Uint8Array { return this.blob.subarray(4, 36) }
  get agreement(): Uint8Array { return this.blob.subarray(100, 132) }
  get agreementSecret(): Uint8Array { return this.blob.subarray(68, 100) }
  /** By the identity key: says whose agreement key it is. */
  get agreementSignature(): Uint8Array { return this.blob.subarray(132, 196) }
  get root(): Uint8Array { return this.blob.subarray(196, 228) }
  get rotatedAt(): number { return Number(this.#view.getBigUint64(ROTATED_AT)) }
  get nextOneTimeId(): number { return this.#view.getUint32(NEXT_ONE_TIME) }
  get prekeyCount(): number { return this.blob[PREKEY_COUNT]! }
  get oneTimeCount(): number { return this.#view.getUint16(ONE_TIME_COUNT) }

  /** The current generation, which the published bundle carries. */
  get current(): Prekey { return this.#prekeyAt(PREKEYS) }

  /** The signed prekey of a generation, with its post-quantum half; nothing when it is no longer kept. */
  prekey(id: number): Prekey | undefined {
    for (let i = 0; i < this.prekeyCount; i++) {
      const at = PREKEYS + i * PREKEY_SIZE
      if (this.#view.getUint32(at) === id) return this.#prekeyAt(at)
    }
    return undefined
  }

  oneTime(id: number): OneTimeKey | undefined {
    const at = this.#oneTimePlace(id)
    return at === undefined ? undefined : this.#oneTimeAt(at)
  }

  /** The whole pool, in the order of its ids. */
  oneTimeKeys(): OneTimeKey[] {
    return Array.from({ length: this.oneTimeCount }, (_, i) => this.#oneTimeAt(this.#oneTimeStart + i * ONE_TIME_SIZE))
  }

  /** The account after a first message has used a one-time prekey: it can never be used again. */
  withoutOneTime(id: number): Uint8Array {
    const at = this.#oneTimePlace(id)
    if (at === undefined) return this.blob.slice()
    const next = new Uint8Array(this.blob.length - ONE_TIME_SIZE)
    next.set(this.blob.subarray(0, at))
    next.set(this.blob.subarray(at + ONE_TIME_SIZE), at)
    new DataView(next.buffer).setUint16(ONE_TIME_COUNT, this.oneTimeCount - 1)
    return signOff(next)
  }

  /** With up to `count` new one-time prekeys, as many as fit. */
  withOneTime(count: number): { blob: Uint8Array; minted: number } {
    const minted = Math.max(0, Math.min(count, ONE_TIME_CEILING - this.oneTimeCount))
    const end = this.blob.length - CHECK_SIZE
    const next = new Uint8Array(this.blob.length + minted * ONE_TIME_SIZE)
    next.set(this.blob.subarray(0, end))
    const view = new DataView(next.buffer)
    for (let i = 0; i < minted; i++) writeOneTime(next, view, end + i * ONE_TIME_SIZE, this.nextOneTimeId + i)
    view.setUint16(ONE_TIME_COUNT, this.oneTimeCount + minted)
    view.setUint32(NEXT_ONE_TIME, this.nextOneTimeId + minted)
    return { blob: signOff(next), minted }
  }

  /** With a new generation in front and the previous ones behind it. */
  rotated(id: number, at: number): Uint8Array {
    const kept = Math.min(this.prekeyCount, SPK_KEEP)
    const next = new Uint8Array(this.blob.length + (1 + kept - this.prekeyCount) * PREKEY_SIZE)
    next.set(this.blob.subarray(0, PREKEYS))
    next.set(this.blob.subarray(PREKEYS, PREKEYS + kept * PREKEY_SIZE), PREKEYS + PREKEY_SIZE)
    next.set(this.blob.subarray(this.#oneTimeStart), PREKEYS + (1 + kept) * PREKEY_SIZE)
    const view = new DataView(next.buffer)
    writePrekey(next, view, PREKEYS, id)
    writeTime(view, at)
    next[PREKEY_COUNT] = 1 + kept
    return signOff(next)
  }

  get #oneTimeStart(): number { return PREKEYS + this.prekeyCount * PREKEY_SIZE }

  #oneTimePlace(id: number): number | undefined {
    const start = this.#oneTimeStart
    for (let i = 0; i < this.oneTimeCount; i++) {
      if (this.#view.getUint32(start + i * ONE_TIME_SIZE) === id) return start + i * ONE_TIME_SIZE
    }
    return undefined
  }

  #prekeyAt(at: number): Prekey {
    return { ...this.#oneTimeAt(at), pqSeed: this.blob.subarray(at + 68, at + 132) }
  }

  #oneTimeAt(at: number): OneTimeKey {
    return {
      id: this.#view.getUint32(at),
      secret: this.blob.subarray(at + 4, at + 36),
      publicKey: this.blob.subarray(at + 36, at + 68),
    }
  }
}

/** Whole milliseconds: a skewed clock may give fractions. */
const writeTime = (view: DataView, ms: number): void => view.setBigUint64(ROTATED_AT, BigInt(Math.max(0, Math.floor(ms))))

function writeOneTime(blob: Uint8Array, view: DataView, at: number, id: number): void {
  view.setUint32(at, id)
  fillRandom(blob.subarray(at + 4, at + 36))
  blob.set(x25519Public(blob.subarray(at + 4, at + 36)), at + 36)
}

function writePrekey(blob: Uint8Array, view: DataView, at: number, id: number): void {
  writeOneTime(blob, view, at, id)
  fillRandom(blob.subarray(at + 68, at + 132))
}

function signOff(blob: Uint8Array): Uint8Array {
  const end = blob.length - CHECK_SIZE
  blob.set(sha256(blob.subarray(0, end)).subarray(0, CHECK_SIZE), end)
  return blob
}

export function account_new(): Uint8Array {
  const blob = new Uint8Array(PREKEYS + PREKEY_SIZE + ONE_TIME_FIRST * ONE_TIME_SIZE + CHECK_SIZE)
  const view = new DataView(blob.buffer)
  blob.set(MAGIC)
  fillRandom(blob.subarray(4, 36))
  blob.set(ed25519Public(blob.subarray(4, 36)), 36)
  fillRandom(blob.subarray(68, 100))
  blob.set(x25519Public(blob.subarray(68, 100)), 100)
  blob.set(ed25519Sign(blob.subarray(4, 36), blob.subarray(36, 68), agreementStatement({ agreement: blob.subarray(100, 132) })), 132)
  fillRandom(blob.subarray(196, 228))
  writeTime(view, now())
  // Ids and generations count from 1: a generation 0 means "none" to a peer.
  view.setUint32(NEXT_ONE_TIME, 1 + ONE_TIME_FIRST)
  blob[PREKEY_COUNT] = 1
  view.setUint16(ONE_TIME_COUNT, ONE_TIME_FIRST)
  writePrekey(blob, view, PREKEYS, 1)
  for (let i = 0; i < ONE_TIME_FIRST; i++) writeOneTime(blob, view, PREKEYS + PREKEY_SIZE + i * ONE_TIME_SIZE, 1 + i)
  return signOff(blob)
}

export const account_sign = (account: Uint8Array): Uint8Array => new Account(account).identity.slice()
export const account_pq_gen = (account: Uint8Array): number => new Account(account).current.id
export const account_pq_pub = (account: Uint8Array): Uint8Array => kemPublic(new Account(account).current.pqSeed)

/** A delivery queue: its id follows from its key, and whoever holds the seed may empty it. */
export interface Queue {
  readonly id: Uint8Array
  readonly key: Uint8Array
  readonly seed: Uint8Array
  /** What a depositor has to show. */
  readonly token: Uint8Array
}

/** The same queue for the same account and label, for ever. Wipe `seed` after use. */
export function queueOf(account: Account, label: bigint): Queue {
  const name = u64be(label)
  const seed = hkdfSha256(account.root, NOTHING, [LABELS.queueKey, name], 32)
  const key = ed25519Public(seed)
  return { id: queueId(key, sha256), key, seed, token: hkdfSha256(account.root, NOTHING, [LABELS.queueToken, name], 16) }
}

export const my_mailbox = (account: Uint8Array): Uint8Array => inboxId(new Account(account).identity, sha256)
