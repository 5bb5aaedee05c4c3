/**
 * Requests of strangers, sealed for owners of names, in queues with three homes each. Whoever lays one has worked for it; who
 * empties a queue holds its key.
 */
import { gConcat } from '../../src/base/bytes.ts'
import {
  digest, hourOf, isDrain, KEEP_REQUEST_S, LEAST_REQUEST_BITS, requestBits, requestId, rowId, type Hold,
} from '../../src/registry/index.ts'
import { dayOf, decode, encode, record, u8, type ValueOf } from '../../src/wire/index.ts'
import { CODE, drainAnswer, n16, n32, query, type Query } from '../../src/wire/names/index.ts'
import { Boxes } from '../boxes.ts'
import { traceOf } from '../links/followers.ts'
import { NoRoom, nothing, type Goods } from '../links/goods.ts'
import type { Share } from '../shares.ts'
import type { Handle } from '../shelf.ts'
import { recordKey } from '../store.ts'
import { askHome, type HeldHouse } from './held.ts'
import { waitOf } from './waits.ts'

type Request = Extract<Query, { kind: 'Request' }>
type Drain = Extract<Query, { kind: 'Drain' }>

const HOUR = 3600
const DAY = 86_400
const KEEP_DAYS = KEEP_REQUEST_S / DAY
const PASSING_DAYS = 3
const PER_QUEUE = 200
/** Of everything that a relay may hold: requests never take the room of mail. */
const PART = 1 / 10
/** When that is full so many go at once, those with the least work first: each search goes through all. */
const MAKE_ROOM = 1000
/** In the largest answer: half of them cost the most work, the others have their turn. */
const PER_ANSWER = 8
/** Requests that owners let go of lately, so that no copy comes back. */
const MAX_GONE = 100_000
const FIND_MS = 1000

/** By queue too: anybody may let go of anything in a queue of his own. */
const traceIn = (queue: Uint8Array, id: Uint8Array): number => traceOf(digest('request/gone', queue, id))

/** How much work an owner asks for, since when. */
const askedField = record({ bits: u8, hour: n32 })

export class Requests {
  readonly #gone = new Set<number>()

  private constructor(private readonly house: HeldHouse, private readonly boxes: Boxes) {}

  static async open(house: HeldHouse): Promise<Requests> {
    return new Requests(house, await Boxes.open(house.store, 's', house.seed))
  }

  /** From a stranger. False when it is not to be had: nobody is told why. */
  async bring(request: Request, bytes: Uint8Array, hold: Hold, entry?: Share): Promise<boolean> {
    const { now, chance } = this.house
    const hour = hourOf(now())
    if (request.hour !== hour && request.hour !== hour - HOUR) return false
    return this.#keep(request, bytes, { entry, delayMs: waitOf(hold, now(), chance) * 1000 })
  }

  /** What waits in a queue, for whoever holds its key. */
  async drain(drain: Drain, entry?: Share): Promise<Uint8Array> {
    const { now, relayKey, peers } = this.house
    const hour = hourOf(now())
    if (drain.hour !== hour && drain.hour !== hour - HOUR) return encode(n16, CODE.stale)
    const row = rowId({ key: relayKey })
    if (!isDrain(drain, row)) return encode(n16, CODE.bad)
    await this.#apply(drain, row, { entry })
    const there = await askHome(this.house, drain.queue, (home) => peers.ask(home, { kind: 'Requests', queue: drain.queue }, FIND_MS))
    const { more, requests } = decode(drainAnswer, there ?? this.here(drain.queue))
    // A home may not have heard yet what the owner has seen.
    return encode(drainAnswer, { more, requests: requests.filter(({ id }) => !this.#gone.has(traceIn(drain.queue, id))) })
  }

  here(queue: Uint8Array): Uint8Array {
    // Whoever fills a queue with cheap ones hides none that cost more.
    const { shelf } = this.boxes
    const waiting = shelf.of(queue).sort((a, b) => shelf.markOf(b)[0]! - shelf.markOf(a)[0]!)
    const others = waiting.splice(PER_ANSWER / 2)
    const from = Math.floor(this.house.chance() * others.length)
    // An owner leaves strangers lying while their list is full, and these hide nobody.
    const shown = [...waiting, ...others.slice(from), ...others.slice(0, from)].slice(0, PER_ANSWER)
    const requests = shown.flatMap((handle) => {
      const request = this.boxes.bytesOf(handle)
      return request ? [{ id: this.boxes.shelf.idOf(handle), request }] : []
    })
    return encode(drainAnswer, { more: waiting.length + others.length > PER_ANSWER ? 1 : 0, requests })
  }

  async expire(): Promise<void> {
    const { store, now } = this.house
    await this.boxes.expire(dayOf(now() * 1000))
    for await (const some of store.entries(recordKey('q'))) {
      const old = some.filter(([, value]) => decode(askedField, value).hour < now() - KEEP_REQUEST_S)
      if (old.length) await store.commit(old.map(([key]) => ({ key: key.slice() })))
    }
  }

  readonly goods: { request: Goods; drain: Goods } = {
    request: {
      knows: ({ box, id }) => this.boxes.shelf.find(box, id) !== undefined || this.#gone.has(traceIn(box, id)),
      read: ({ box, id }) => this.boxes.read(box, id),
      take: async (bytes, from) => {
        const request = decode(query, bytes)
        if (request.kind !== 'Request' || requestBits(request) < LEAST_REQUEST_BITS) return false
        const age = this.house.now() - request.hour
        // Others keep nothing that is over: this clock may not be set yet.
        if (age >= KEEP_REQUEST_S || age <= -HOUR) throw new NoRoom(true)
        await this.#keep(request, bytes, { from })
        return true
      },
      held: (box) => this.boxes.references(box),
    },
    /** An owner's word to one relay tells the others what he has seen, and how much work he asks. */
    drain: {
      knows: () => false,
      take: async (parcel, from) => {
        const row = parcel.subarray(0, 32)
        const drain = decode(query, parcel.subarray(32))
        if (drain.kind !== 'Drain' || !isDrain(drain, row)) return false
        await this.#apply(drain, row, { from })
        return true
      },
      held: nothing,
    },
  }

  async #keep(request: Request, bytes: Uint8Array, way: { from?: Uint8Array; entry?: Share | undefined; delayMs?: number }): Promise<boolean> {
    const { queue } = request
    const { outbox, homes, hasRoom, now } = this.house
    const id = requestId(bytes)
    if (this.goods.request.knows({ box: queue, id })) return true
    const bits = requestBits(request)
    if (bits < Math.max(LEAST_REQUEST_BITS, this.#known(queue).bits)) return false
    if (!(await this.#makeRoom(queue, bits))) return false
    if (!hasRoom(bytes.length, way.from ?? way.entry)) {
      if (way.from) throw new NoRoom()
      return false
    }
    const mark = new Uint8Array(16)
    mark[0] = bits
    const day = dayOf(request.hour * 1000)
    // A copy at a relay that is no home of the queue is for the others to fetch.
    const days = homes.of(queue).isOwn ? KEEP_DAYS : PASSING_DAYS
    const lines = outbox.lines('request', { box: queue.slice(), id }, way)
    await this.boxes.put({ box: queue, id, bytes, day, until: Math.min(day, dayOf(now() * 1000)) + days, mark }, lines)
    return true
  }

  /** A full queue, or a full relay, lets go of what cost the least. */
  async #makeRoom(queue: Uint8Array, bits: number): Promise<boolean> {
    const { shelf } = this.boxes
    const workOf = (handle: Handle) => shelf.markOf(handle)[0]!
    const others = shelf.of(queue)
    if (others.length >= PER_QUEUE) {
      const least = others.reduce((a, b) => (workOf(b) < workOf(a) ? b : a))
      if (workOf(least) >= bits) return false
      await this.boxes.remove([least])
    }
    if (shelf.bytes < this.house.storedBytes * PART) return true
    const cheap = [...shelf.all()].filter((handle) => workOf(handle) < bits).sort((a, b) => workOf(a) - workOf(b)).slice(0, MAKE_ROOM)
    await this.boxes.remove(cheap)
    return cheap.length > 0
  }

  async #apply(drain: Drain, row: Uint8Array, { from, entry }: { from?: Uint8Array; entry?: Share | undefined }): Promise<void> {
    const { outbox, homes, hasRoom } = this.house
    const { queue, bits, done, hour } = drain
    for (const id of done) this.#gone.add(traceIn(queue, id))
    while (this.#gone.size > MAX_GONE) this.#gone.delete(this.#gone.values().next().value!)
    const handles = done.flatMap((id) => this.boxes.shelf.find(queue, id) ?? [])
    const known = this.#known(queue)
    const isAsked = hour >= known.hour && bits !== known.bits
    if (!handles.length && !isAsked && (from || !done.length || homes.of(queue).isOwn)) return
    const parcel = gConcat(row, encode(query, drain))
    const kept = [
      ...(isAsked ? [{ key: recordKey('q', queue), value: encode(askedField, { bits, hour }) }] : []),
      ...outbox.lines('drain', { box: queue.slice(), id: digest('drain/id', parcel).slice(0, 16) }, { from, bytes: parcel }),
    ]
    // Queues cost nothing to make up, and each would leave a record here. What was let go of goes in any case.
    const size = kept.reduce((sum, { key, value }) => sum + key.length + value!.length, 0)
    await this.boxes.remove(handles, hasRoom(size, from ?? entry) ? kept : [])
  }

  #known(queue: Uint8Array): ValueOf<typeof askedField> {
    const value = this.house.store.getReadable(recordKey('q', queue))
    return value ? decode(askedField, value) : { bits: LEAST_REQUEST_BITS, hour: 0 }
  }
}
