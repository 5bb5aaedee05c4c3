/**
 * What clients hand in for the registry: claims of names, renewals, certificates. It is checked, written down and answered
 * with a receipt; then this relay sees to it that it reaches a block, also after a power cut.
 */
import { bytesEq, gConcat, hex } from '../../src/base/bytes.ts'
import { ed25519Sign } from '../../src/core/index.ts'
import { digest, entryId, isKey, mapKey, openBox, openRecord, rowId, sealedHash, T0, type Hold } from '../../src/registry/index.ts'
import { decode, encode, optional, record, WireError, type ValueOf } from '../../src/wire/index.ts'
import { CLAIM_REFUSAL, CODE, ENTRY, entryFrame, hash, n16, n32, n64, readEntry, receipt, sized } from '../../src/wire/names/index.ts'
import type { Keys } from '../keys.ts'
import type { Share } from '../shares.ts'
import { recordKey, type Store } from '../store.ts'
import { keysIn, readClaim } from './claim.ts'
import type { Entries } from './entries.ts'
import type { Block, Order } from './order.ts'
import type { State } from './state.ts'
import { waitOf } from './waits.ts'

/** Longer than any claim may wait for its place and its key. */
const KEEP_S = 3600
/** Without a final block for so long nobody can say when a claim would get its place. */
const STUCK_S = 120
const MAX_KEPT = 20_000
/** However long somebody wants it held: past this its stamp is worth nothing, and it would only take the room of others. */
const MAX_WAIT_S = 600

const keptField = record({
  frame: sized(n32, 0x10000),
  /** Of a claim: what is published with the name. */
  record: sized(n32, 0x10000),
  takenAt: n64,
  /** Not before then does it go on. */
  goAt: n64,
  key: optional(hash),
})
type Kept = ValueOf<typeof keptField> & { isGiven?: boolean }

export interface IntakeHouse {
  state: State
  entries: Entries
  order: Order
  keys: Keys
  store: Store
  now(): number
  chance(): number
  publish(record: Uint8Array): void
}

const word = (code: number): Uint8Array => encode(n16, code)

export class Intake {
  readonly #kept = new Map<string, Kept>()
  #finalAt: number

  constructor(private readonly house: IntakeHouse) {
    this.#finalAt = house.now()
  }

  async open(): Promise<void> {
    for await (const some of this.house.store.entries(recordKey('c'))) {
      for (const [key, value] of some) {
        try {
          this.#kept.set(hex(key.subarray(1)), decode(keptField, value.slice()))
        } catch (error) {
          // One that cannot be read is lost, and the others are not.
          if (!(error instanceof WireError)) throw error
        }
      }
    }
  }

  /** A receipt, or two bytes that say why there is none. */
  async claim(thing: Uint8Array, hold: Hold, from?: Share): Promise<Uint8Array> {
    const { state, entries, now } = this.house
    let frame: Uint8Array
    let id: Uint8Array
    try {
      frame = thing.subarray(0, frameLength(thing))
      id = readClaim(frame).id
    } catch {
      return word(CLAIM_REFUSAL.Malformed)
    }
    const known = this.#kept.get(hex(id))
    if (known) return bytesEq(known.frame, frame) ? this.#receipt(id, known.takenAt) : word(CLAIM_REFUSAL.Conflict)
    // Brought by another receiver: it has its place.
    if (state.isClaimed(id)) return this.#receipt(id, now())
    if (this.#isStuck || this.#kept.size >= MAX_KEPT) return word(CLAIM_REFUSAL.Busy)
    const fault = await entries.faultAtDoor(frame, now(), from)
    if (fault !== undefined) return word(fault)
    // Its notes were spent before. It may have come to its place meanwhile, and spent them itself.
    if (!state.isClaimed(id) && !state.isOfUse(frame, now())) return word(CLAIM_REFUSAL.BadPayment)
    const record = thing.subarray(frame.length)
    if (!bytesEq(sealedHash(record), readClaim(frame).body.recordHash)) return word(CLAIM_REFUSAL.BundleHash)
    await this.#keep(id, frame, record, hold)
    return this.#receipt(id, now())
  }

  async submit(frame: Uint8Array, hold: Hold, from?: Share): Promise<Uint8Array> {
    const { state, entries, now } = this.house
    const id = entryId(frame)
    if (this.#kept.has(hex(id))) return id
    if (this.#isStuck || this.#kept.size >= MAX_KEPT) return word(CODE.busy)
    const fault = await entries.faultAtDoor(frame, now(), from)
    if (fault !== undefined) return word(fault)
    // It came a second time while the first one was checked.
    if (this.#kept.has(hex(id))) return id
    if (!state.isOfUse(frame, now()) || this.#hasTwin(frame)) return word(CODE.policy)
    await this.#keep(id, frame, new Uint8Array(0), hold)
    return id
  }

  /** One stamp is for one entry: its owner could sign the same words in any number of ways, and leave no room for others. */
  #hasTwin(frame: Uint8Array): boolean {
    const end = 3 + readEntry(frame).body.length
    return [...this.#kept.values()].some((kept) => Buffer.compare(kept.frame.subarray(0, end), frame.subarray(0, end)) === 0)
  }

  final({ entries }: Block): void {
    this.#finalAt = this.house.now()
    for (const { claim, key } of keysIn(entries)) {
      const kept = this.#kept.get(hex(claim))
      if (!kept || kept.key || !isKey(readClaim(kept.frame).body, key)) continue
      kept.key = key
      void this.#write(claim, kept)
    }
  }

  /** Every second: what has waited long enough goes on. */
  tick(): void {
    const now = this.house.now()
    for (const kept of this.#kept.values()) {
      if (kept.isGiven || kept.goAt > now) continue
      // Where the disk fails just now it raises, and is tried again.
      this.house.order.give(kept.frame)
      kept.isGiven = true
    }
  }

  /** After each line: what is settled is let go of, and a new name gets its first record. */
  async settle(): Promise<void> {
    const { state, now, store } = this.house
    const waiting = new Set(state.rest.waiting.map(({ id }) => hex(id)))
    for (const [name, kept] of this.#kept) {
      const id = Buffer.from(name, 'hex')
      const isClaim = kept.frame[0] === ENTRY.claim
      const isSettled = isClaim ? state.isClaimed(id) && !waiting.has(name) : kept.isGiven && !state.isOfUse(kept.frame, now())
      if (!isSettled && now() - kept.goAt < KEEP_S) continue
      if (isClaim) this.#publish(kept)
      this.#kept.delete(name)
      await store.commit([{ key: recordKey('c', id) }])
    }
  }

  /** Only where the claim got the name. */
  #publish({ frame, record, key }: Kept): void {
    const { id, body, owner } = readClaim(frame)
    const box = key && openBox(body, key, owner)
    const owned = box && this.house.state.name(mapKey(box.index, box.tier))
    const first = owned && bytesEq(owned.line, id) ? openRecord(record, key!) : undefined
    if (first) this.house.publish(first)
  }

  get #isStuck(): boolean {
    return this.house.now() - this.#finalAt > STUCK_S
  }

  async #keep(id: Uint8Array, frame: Uint8Array, record: Uint8Array, hold: Hold): Promise<void> {
    const { now, chance } = this.house
    const kept: Kept = { frame: frame.slice(), record: record.slice(), takenAt: now(), goAt: now() + Math.min(MAX_WAIT_S, waitOf(hold, now(), chance)), key: undefined }
    this.#kept.set(hex(id), kept)
    try {
      await this.#write(id, kept)
    } catch (error) {
      this.#kept.delete(hex(id))
      throw error
    }
  }

  #write(id: Uint8Array, kept: Kept): Promise<void> {
    return this.house.store.commit([{ key: recordKey('c', id), value: encode(keptField, kept) }])
  }

  #receipt(claim: Uint8Array, time: number): Uint8Array {
    const { state, keys: { publicKey, vote } } = this.house
    const unsigned = encode(receipt, { form: undefined, row: rowId({ key: publicKey }), claim, time: time - T0, signature: new Uint8Array(64) }).subarray(0, -64)
    return gConcat(unsigned, ed25519Sign(vote.secret, vote.publicKey, digest('receipt', state.chain, unsigned)))
  }
}

function frameLength(thing: Uint8Array): number {
  const { body, auth } = decode(entryFrame, thing)
  return 7 + body.length + auth.length
}
