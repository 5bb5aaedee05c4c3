/**
 * One blob being fetched, each piece asked of one relay by itself. What one lacks another gives, and what is stuck at one is
 * asked of a second. Whoever wants the blob checks each piece, so any relay may serve it.
 */
import { unhex } from '../../base/bytes.ts'
import { feed_item_index, req_fetch_feed, resp_error, resp_feed_items } from '../../core/index.ts'
import { isParked, orderedRelays, relays, type RelayEntry } from '../../net/index.ts'
import type { Hex } from '../../state/types.ts'
import { Circle, ptxReady } from './circle.ts'
import { cameBack, echoes, leastBusy, PTX_INFLIGHT, ptxNow, setOut, stuckAfterMs, type Attempt, type Echo } from './pace.ts'

/** Failures of one relay at one piece, after which the others are asked. */
const PTX_TRIES = 3
/** Invalid items from one relay, after which it is asked no more. */
const PTX_BAD_MAX = 2
/** Whoever lacked so many pieces that others had is asked last. */
const PTX_LACK_MAX = 2
/** So long relays that are out of reach, or busy, may come back. */
const PTX_STALL_MS = 10_000
/** Without any piece. */
const PTX_IDLE_MS = 60_000

/**
 * "gone": whoever answered has it no more; "bad": what they have is not what its owner made; "net": it may work another time;
 * "big": it is longer than it says; "store": the pieces could not be kept.
 */
export type Verdict = 'ok' | 'gone' | 'bad' | 'net' | 'big' | 'store'

export interface Wanted {
  feed: Hex
  start: number
  count: number
  /** Bytes of all pieces together. */
  max: number
  /** Fails on what the owner did not make for this place. */
  open(item: Uint8Array): Uint8Array
  /** One after the other, in the order in which they came. False ends it all. */
  store(at: number, piece: Uint8Array): Promise<boolean> | boolean
}
export interface Fetched {
  v: Verdict
  bytes: number
}

export interface Next {
  at: number
  relay: RelayEntry
}
/** Who could not give a piece, and why. */
interface Miss {
  lack: Set<RelayEntry>
  bad: Set<RelayEntry>
  failed: Map<RelayEntry, number>
  /** Since when nobody is left to ask. */
  since: number
}
const isSpent = (relay: RelayEntry, miss?: Miss): boolean =>
  !!miss && (miss.lack.has(relay) || miss.bad.has(relay) || (miss.failed.get(relay) ?? 0) >= PTX_TRIES)
const addOne = (counts: Map<RelayEntry, number>, relay: RelayEntry): void => void counts.set(relay, (counts.get(relay) ?? 0) + 1)

export class Job {
  private readonly circle: Circle
  private verdict: Verdict | undefined
  private fresh = 0
  /** Places to ask for again, the lowest first. */
  private again: number[] = []
  private readonly flying = new Map<number, Set<Attempt>>()
  private readonly misses = new Map<number, Miss>()
  private readonly got = new Set<number>()
  private readonly lacked = new Map<RelayEntry, number>()
  private readonly invalid = new Map<RelayEntry, number>()
  private bytes = 0
  private stored = 0
  private readonly toStore: [at: number, piece: Uint8Array][] = []
  private storing = false
  private stalledSince = 0
  private aliveAt = ptxNow()

  /** `moved`: there may be more to ask for. `left`: it is over, though something may still be on its way into the store. */
  constructor(
    private readonly wanted: Wanted, private readonly resolve: (fetched: Fetched) => void,
    private readonly watch: { moved(): void; left(job: Job): void },
  ) {
    this.circle = new Circle(`${wanted.feed}:${wanted.start}`)
  }

  private readonly isBanned = (relay: RelayEntry): boolean => (this.invalid.get(relay) ?? 0) >= PTX_BAD_MAX
  private readonly isUsable = (relay: RelayEntry): boolean => ptxReady(relay) && !this.isBanned(relay)
  private readonly isWeak = (relay: RelayEntry): boolean => (this.lacked.get(relay) ?? 0) >= PTX_LACK_MAX
  private readonly mayReturn = (relay: RelayEntry): boolean => !ptxReady(relay) && !this.isBanned(relay) && !isParked(relay)

  next(t: number, wake: (at: number) => void): Next | undefined {
    if (this.verdict || this.toStore.length >= PTX_INFLIGHT) return undefined
    if (t - this.aliveAt >= PTX_IDLE_MS) return this.end('net')
    const circle = this.circle.now(t, this.isUsable, this.isWeak, this.isBanned)
    if (!circle?.length) return this.wait(t, wake, !circle)
    this.stalledSince = 0
    const whoever = (may: (relay: RelayEntry) => boolean): RelayEntry[] => {
      const near = circle.filter(may)
      return near.length ? near : orderedRelays().filter((relay) => this.isUsable(relay) && !circle.includes(relay) && may(relay))
    }
    return this.missing(t, wake, whoever) ?? this.stuck(t, wake, whoever) ?? this.unasked(t, wake, circle)
  }

  private wait(t: number, wake: (at: number) => void, isShort: boolean): undefined {
    if (!isShort && relays.some(ptxReady) && !relays.some(this.mayReturn)) return this.end('bad')
    this.stalledSince ||= t
    if (!isShort && t - this.stalledSince >= PTX_STALL_MS && !this.flying.size) return this.end('net')
    wake(t + (isShort ? 250 : 500))
  }

  private missing(t: number, wake: (at: number) => void, whoever: (may: (relay: RelayEntry) => boolean) => RelayEntry[]): Next | undefined {
    for (const at of this.again) {
      const miss = this.misses.get(at)!
      const left = whoever((relay) => !isSpent(relay, miss))
      const relay = leastBusy(left, t, wake)
      if (relay) {
        this.again = this.again.filter((other) => other !== at)
        return { at, relay }
      }
      if (left.length) continue
      // "Busy" and silence are no "does not have it": each of these gets one more chance.
      const unclear = [...miss.failed.keys()].filter((one) => !miss.lack.has(one) && !miss.bad.has(one) && !this.isBanned(one))
      miss.since ||= t
      if (t - miss.since >= PTX_STALL_MS || (!unclear.length && !relays.some((one) => this.mayReturn(one) && !isSpent(one, miss)))) {
        return this.end(unclear.length ? 'net' : miss.bad.size ? 'bad' : miss.lack.size ? 'gone' : 'net')
      }
      for (const one of unclear) miss.failed.set(one, Math.min(miss.failed.get(one)!, PTX_TRIES - 1))
      wake(t + 500)
    }
    return undefined
  }

  private stuck(t: number, wake: (at: number) => void, whoever: (may: (relay: RelayEntry) => boolean) => RelayEntry[]): Next | undefined {
    if (this.verdict) return undefined
    for (const [at, [first, second]] of this.flying) {
      if (!first || second || this.got.has(at)) continue
      const from = first.since + stuckAfterMs()
      if (from > t) {
        wake(from)
        continue
      }
      const relay = leastBusy(whoever((one) => one !== first.relay && !isSpent(one, this.misses.get(at))), t, wake)
      if (relay) {
        echoes.second++
        return { at, relay }
      }
    }
    return undefined
  }

  private unasked(t: number, wake: (at: number) => void, circle: readonly RelayEntry[]): Next | undefined {
    const relay = this.verdict || this.fresh >= this.wanted.count ? undefined : leastBusy(circle, t, wake)
    return relay && { at: this.fresh++, relay }
  }

  async ask({ at, relay }: Next): Promise<void> {
    const attempt = setOut(relay)
    const attempts = this.flying.get(at) ?? new Set()
    this.flying.set(at, attempts.add(attempt))
    const [echo, piece] = await this.answerOf(relay, at)
    cameBack(attempt, echo)
    attempts.delete(attempt)
    if (!attempts.size) this.flying.delete(at)
    if (this.verdict || this.got.has(at)) return
    if (piece) return this.accept(at, piece)
    const miss = this.misses.get(at) ?? { lack: new Set(), bad: new Set(), failed: new Map(), since: 0 }
    this.misses.set(at, miss)
    if (echo === 'empty') miss.lack.add(relay)
    else if (echo !== 'piece') addOne(miss.failed, relay)
    else {
      miss.bad.add(relay)
      echoes.invalid++
      addOne(this.invalid, relay)
    }
    if (!attempts.size) this.again = [...this.again, at].sort((a, b) => a - b)
  }

  /** "piece" without one: the item at this place is not what its owner made. */
  private async answerOf(relay: RelayEntry, at: number): Promise<[Echo, Uint8Array?]> {
    const place = this.wanted.start + at
    let reply: Uint8Array
    try {
      reply = await relay.anonCh.rpc(req_fetch_feed(unhex(this.wanted.feed), place, 1))
    } catch (error) {
      return [error instanceof Error && error.message === 'rpc timeout' ? 'late' : 'broken']
    }
    if (resp_error(reply)) return ['busy']
    const item = itemAt(reply, place)
    if (!item) return ['empty']
    try {
      return ['piece', this.wanted.open(item)]
    } catch {
      return ['piece']
    }
  }

  private accept(at: number, piece: Uint8Array): void {
    for (const relay of this.misses.get(at)?.lack ?? []) addOne(this.lacked, relay)
    this.misses.delete(at)
    this.again = this.again.filter((other) => other !== at)
    this.got.add(at)
    this.aliveAt = ptxNow()
    this.bytes += piece.length
    if (this.bytes > this.wanted.max) return this.end('big')
    this.toStore.push([at, piece])
    void this.store()
  }

  private async store(): Promise<void> {
    if (this.storing) return
    this.storing = true
    while (!this.verdict && this.toStore.length) {
      const isKept = await this.keep(...this.toStore.shift()!)
      if (this.verdict) break
      this.aliveAt = ptxNow()
      if (!isKept) this.end('store')
      else if (++this.stored === this.wanted.count) this.end('ok')
      else this.watch.moved()
    }
    this.storing = false
    this.settle()
  }

  private async keep(at: number, piece: Uint8Array): Promise<boolean> {
    try {
      return await this.wanted.store(at, piece)
    } catch {
      return false
    }
  }

  end(verdict: Verdict): undefined {
    if (this.verdict) return
    this.verdict = verdict
    this.toStore.length = 0
    if (verdict === 'ok') this.circle.unpin()
    this.watch.left(this)
    this.settle()
  }

  private settle(): void {
    if (this.verdict && !this.storing) this.resolve({ v: this.verdict, bytes: this.bytes })
  }
}

/** A relay that let go of it answers with a later one. */
export function itemAt(reply: Uint8Array, place: number): Uint8Array | undefined {
  try {
    const page = resp_feed_items(reply)
    const item = page.get(0)
    page.free()
    return item && feed_item_index(item) === place ? item : undefined
  } catch {
    return undefined
  }
}
