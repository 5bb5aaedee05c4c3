/**
 * A steady stream: while it is on, one sealed cell leaves every five minutes, with something in it or not. So no relay can tell when
 * this person changes a name. One relay a day collects it and passes on what is inside.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { DAY_MS, isDue, MINUTE_MS, now } from '../../base/time.ts'
import { shell } from '../../base/shell.ts'
import { randomBytes } from '../../core/index.ts'
import { shuffled } from '../../net/index.ts'
import { sealPush, sealStream, type Hold } from '../../registry/index.ts'
import { ROLE, STEM, STEM_CODE, STREAM_SIZES, STREAMED_SIZES } from '../../wire/names/index.ts'
import { keepField, namesRecord } from '../record.ts'
import { bulkOk } from '../stamps/pace.ts'
import { sendCell } from './cells.ts'
import type { Entries } from './entries.ts'
import type { Entry } from './entry.ts'
import type { Place, Reach } from './relays.ts'
import { Trouble } from './trouble.ts'

type Hex = string

const EVERY_MS = 5 * MINUTE_MS
const MOST_PUSHES = 8

interface Laid {
  thing: Uint8Array
  hold: Hold
  done(): void
  failed(error: unknown): void
}
/** Of one day: which relay collects, under which name, and by which entry. */
export interface StreamRoute {
  day: number
  rc: Hex
  sid: Hex
  seq: number
  e: Hex
  /** The size of its cells. It changes only where another relay sees it. */
  cls?: 0 | 1
}

interface Way {
  entries: Entries
  reach: Reach
  begin?(entry: Entry): Promise<void>
  /** What does not fit leaves by itself. */
  push(thing: Uint8Array, how: { to: Hex; hold: Hold }): Promise<unknown>
}

/** Browsers close: only an application that lives on can keep a rhythm. */
export const canStream = (): boolean => shell()?.platform === 'android' || shell()?.system === 'windows'

export class Steady {
  readonly #way: Way
  readonly #isUsed: () => boolean
  #queue: Laid[] = []
  #next = now() + EVERY_MS

  constructor(way: Way, isUsed: () => boolean) {
    this.#way = way
    this.#isUsed = isUsed
  }

  get isOn(): boolean {
    return canStream() && namesRecord().flow === true && this.#isUsed()
  }
  set isOn(on: boolean) {
    keepField('flow', on || undefined)
  }

  /** Settles once a cell with it was taken. */
  take(thing: Uint8Array, hold: Hold): Promise<void> {
    return new Promise((done, failed) => this.#queue.push({ thing, hold, done, failed }))
  }

  due(): string[] {
    // Whoever waits for a cell that never leaves lays it in another way.
    if (!this.isOn) this.end()
    return this.isOn && isDue(this.#next, EVERY_MS) ? ['cell'] : []
  }

  async run(): Promise<void> {
    this.#next = now() + EVERY_MS
    const route = namesRecord().stream
    const entry = await this.#way.entries.pick({ rather: ({ key }) => key === route?.e })
    await this.#way.begin?.(entry)
    const places = await this.#way.reach.all(entry)
    const may = (place: Place): boolean => (place.roles & ROLE.collector) !== 0 && !this.#way.reach.isOnSideOf(entry.relay.key, place)
    const today = Math.floor(now() / DAY_MS)
    const collector = places.find((place) => place.id === route?.rc && route.day === today && may(place)) ?? shuffled(places.filter(may))[0]
    if (!collector) return
    const isSame = route?.day === today && route.rc === collector.id
    const next: StreamRoute = {
      day: today, rc: collector.id, sid: isSame ? route.sid : hex(randomBytes(16)), seq: isSame ? route.seq + 1 : 0, e: entry.relay.key,
      cls: (route?.e === entry.relay.key ? route.cls : undefined) ?? ((await bulkOk()) ? 1 : 0),
    }
    keepField('stream', next)
    const batch = this.#queue.splice(0, MOST_PUSHES)
    try {
      await this.#send(entry, next, collector, places, batch)
    } catch (error) {
      this.#queue.unshift(...batch)
      if (error instanceof Trouble && error.isEntrys) this.#way.entries.failed(entry, error)
      throw error
    }
  }

  async #send(entry: Entry, route: StreamRoute, collector: Place, places: readonly Place[], batch: Laid[]): Promise<void> {
    const { sid, seq, cls = 0 } = route
    const { key } = await this.#way.reach.fixed(entry, collector.id)
    const keepers = places.filter((place) => (place.roles & ROLE.keeper) !== 0 && place.id !== collector.id && !this.#way.reach.isOnSideOf(entry.relay.key, place))
    const pushes: Uint8Array[] = []
    const within: Laid[] = []
    const seal = (more: Uint8Array[]): Uint8Array | undefined =>
      sealStream(key, { stream: unhex(sid), number: seq, size: STREAM_SIZES[cls], pushes: [...pushes, ...more] })
    for (const laid of [...batch]) {
      const [keeper] = shuffled(keepers)
      if (!keeper) break
      const { cells } = sealPush((await this.#way.reach.fixed(entry, keeper.id)).key, laid.thing, { hold: laid.hold, receipt: false, size: STREAMED_SIZES[cls] })
      if (seal(cells)) {
        pushes.push(...cells)
        within.push(laid)
      } else if (!pushes.length) {
        // Too large for any cell of this stream.
        batch.splice(batch.indexOf(laid), 1)
        this.#way.push(laid.thing, { to: keeper.id, hold: laid.hold }).then(laid.done, laid.failed)
      }
    }
    const answer = await sendCell(entry, STEM.stream, seal([])!)
    if (answer.kind !== 'code' || answer.code !== STEM_CODE.taken) {
      const code = answer.kind === 'code' ? answer.code : -1
      if (code === STEM_CODE.noRoute || code === STEM_CODE.staleKey) keepField('stream', undefined)
      // A relay of yesterday knows no cells as small as these.
      if (code === STEM_CODE.notOffered) keepField('stream', { ...route, cls: 1 })
      if (code === STEM_CODE.staleKey) this.#way.reach.dropKey(collector.id)
      throw new Trouble('retry', `stream refused: ${code}`)
    }
    for (const laid of within) laid.done()
    this.#queue.unshift(...batch.filter((laid) => !within.includes(laid)))
    batch.length = 0
  }

  end(): void {
    for (const { failed } of this.#queue.splice(0)) failed(new Trouble('policy'))
  }
}
