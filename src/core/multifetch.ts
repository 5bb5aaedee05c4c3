/**
 * Plans one poll: windows of message counters from any number of sessions, filled up with decoys to a constant number of
 * slots and mixed, so that a relay sees the same request whoever writes. Afterwards it tells which slot an envelope
 * answers: a relay is never trusted to say so.
 */
import { gConcat, hex, NOTHING } from '../base/bytes.ts'
import { boxOf, encodeRequest, FETCH_SLOTS, PIECE_LEN, pieceSelector } from '../wire/index.ts'
import { Account } from './accounts.ts'
import { hkdfSha256 } from './binding.ts'
import type { BoxForm } from './key-schedule.ts'
import { LABELS } from './labels.ts'
import { CoreObject } from './objects.ts'
import { boxId, decoyBoxes, fetchEntry, sessionBoxes, type Boxes } from './proofs.ts'
import { padTo } from './requests.ts'
import { shuffled } from './shuffle.ts'

/** The window of a decoy: never one of the caller's. */
const DECOY = 0xffffffff
/** Answers of elder relays travel in the 16 KB class. */
const OLD_PAD = 16379

interface Slot {
  boxes: Boxes
  number: number
  part: number
}

export class MultiFetch extends CoreObject {
  #slots: Slot[] = []
  readonly #sources: Boxes[] = []
  readonly #urgent = new Set<number>()
  /** Slots by mailbox id, for either form made when first needed. */
  readonly #places = new Map<BoxForm, Map<string, number>>()

  constructor() {
    super('MultiFetch')
  }

  get len(): number {
    return this.#slots.length
  }

  /** The counters `from` to `from + count - 1` of messages from the peer to me, as window `part`. */
  add(session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, from: number, count: number, part: number): void {
    this.#add(run(from, count), sessionBoxes(session, peer_sign, my_sign), part)
  }

  add_many(session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, counters: ArrayLike<number>, part: number): void {
    this.#add(counters, sessionBoxes(session, peer_sign, my_sign), part)
  }

  /** Decoys `first` to `first + count - 1` of the key: the same place in the same request takes the same ones. */
  add_decoys(decoy_key: Uint8Array, first: number, count: number): void {
    this.#add(run(first, count), decoyBoxes(decoy_key), DECOY)
  }

  /** The window's lowest slot goes before every slot of windows that are not marked: relays serve in this order. */
  prioritize(part: number): void {
    this.#urgent.add(part)
  }

  /**
   * Interleaves the windows at random; inside each the counters rise. Decoys are one window more: in another order they
   * would give themselves away.
   */
  mix(): void {
    const windows = new Map<number, Slot[]>()
    for (const slot of [...this.#slots].sort((a, b) => a.number - b.number)) {
      const window = windows.get(slot.part)
      if (window) window.push(slot)
      else windows.set(slot.part, [slot])
    }
    const urgent = shuffled([...windows.keys()].filter((part) => this.#urgent.has(part)))
    const first = urgent.map((part) => windows.get(part)!.shift()!)
    const turns = shuffled([...windows.values()].flatMap((window) => window.map(() => window)))
    this.#slots = [...first, ...turns.map((window) => window.shift()!)]
    this.#places.clear()
  }

  counter(slot: number): number {
    return this.#slots[slot]?.number ?? -1
  }

  /** 0xFFFFFFFF for a decoy. */
  part(slot: number): number {
    return this.#slots[slot]?.part ?? DECOY
  }

  request(relay_pub: Uint8Array, pad_to: number): Uint8Array {
    return encodeRequest({ kind: 'FetchManyProof', entries: this.#entries('deposit', relay_pub, FETCH_SLOTS), padTo: padTo(pad_to) })
  }

  /** The same slots in the same order, asked in the mail form. */
  request2(relay_pub: Uint8Array, pad_to: number): Uint8Array {
    const entries = this.#entries('mail', relay_pub, FETCH_SLOTS)
    return encodeRequest({ kind: 'Mail', mail: { kind: 'Fetch', entries, padTo: padTo(pad_to) } })
  }

  /** One mailbox alone: an elder relay learns of no other. */
  requestOld(relay_pub: Uint8Array): Uint8Array {
    return encodeRequest({ kind: 'Mail', mail: { kind: 'Fetch', entries: this.#entries('mail', relay_pub, 1), padTo: OLD_PAD } })
  }

  /** The slot that asked for this envelope, in either form; -1 for a decoy's, for any other and for noise. */
  bind(env: Uint8Array): number {
    const id = hex(boxOf(env))
    const slot = this.#placesOf('mail').get(id) ?? this.#placesOf('deposit').get(id)
    return slot === undefined || this.part(slot) === DECOY ? -1 : slot
  }

  protected release(): void {
    for (const boxes of this.#sources) boxes.wipe()
  }

  #add(numbers: ArrayLike<number>, boxes: Boxes, part: number): void {
    this.alive()
    this.#sources.push(boxes)
    if (this.len + numbers.length > FETCH_SLOTS) throw new RangeError(`core: a poll has ${FETCH_SLOTS} slots`)
    const slots = Array.from(numbers, (number) => ({ boxes, number, part }))
    if (!slots.every(({ number }) => Number.isSafeInteger(number) && number >= 0)) throw new RangeError('core: not a counter')
    this.#slots.push(...slots)
  }

  /** A request with fewer or more slots would tell how many contacts there are. */
  #entries(form: BoxForm, relay: Uint8Array, length: number): Uint8Array {
    this.alive()
    if (this.len !== length) throw new Error(`core: ${this.len} slots instead of ${length}`)
    return gConcat(...this.#slots.map(({ boxes, number }) => fetchEntry(boxes, form, number, relay)))
  }

  #placesOf(form: BoxForm): Map<string, number> {
    this.alive()
    let places = this.#places.get(form)
    if (!places) {
      places = new Map(this.#slots.map(({ boxes, number }, slot) => [hex(boxId(boxes, form, number)), slot]))
      this.#places.set(form, places)
    }
    return places
  }
}

function run(from: number, count: number): number[] {
  if (!(count >= 0 && count <= FETCH_SLOTS)) throw new RangeError(`core: a poll has ${FETCH_SLOTS} slots`)
  return Array.from({ length: count }, (_, i) => from + i)
}

/** Watch sets take their decoys from it too. */
export const fetch_decoy_key = (account: Uint8Array): Uint8Array =>
  hkdfSha256(new Account(account).root, NOTHING, LABELS.decoys, 32)

/** Joined to `pad_to`: asks for piece `idx` of the envelope held at `slot`, or with a negative slot for whatever piece fits. */
export const piece_sel = (slot: number, idx: number): number => pieceSelector(slot, idx)
export const piece_len = (): number => PIECE_LEN
