/**
 * Channels: signed items in one row each, kept for whoever asks. A relay reads neither what they say nor who reads them,
 * and only the owner of a channel's key adds to it or ends it.
 */
import { bytesEq, gConcat, u64be } from '../../src/base/bytes.ts'
import { ed25519Verify, grindHolds, sha256 } from '../../src/core/index.ts'
import {
  bigEndian, bytes, count, dayOf, decode, encode, FEED_KEPT_ITEMS, FEED_PAGE_BYTES, FEED_PAGE_ITEMS, FEED_WORK_BITS, feedEpoch, feedId,
  feedItemStatement, feedWork, fixed, headStatement, MAX_FEED_ITEM, optional, readFeedItem, record, REFUSAL, signedPart, u16, WireError,
  type RequestOf, type Response, type ValueOf,
} from '../../src/wire/index.ts'
import type { Handlers } from '../handlers.ts'
import { SMALL_ANSWER } from '../answers.ts'
import { NoRoom, type Goods, type Payer, type Reference } from '../links/goods.ts'
import { refusal } from '../refusal.ts'
import type { Setting } from '../setting.ts'
import { CHECK, lasting, LITTLE } from '../shares.ts'
import { recordKey } from '../store.ts'
import { Sketch } from './sketch.ts'

/** A channel that nobody added to for so long is taken for given up. */
const KEEP_DAYS = 365
/** A subscriber who sends no more beacons leaves the count after one to two of these. */
const SKETCH_DAYS = 15
/** Channels with a count of subscribers, 4 to 8 KB each in memory. The one that was counted longest ago makes room. */
const MAX_SKETCHES = 10_000
/** Of the record of a channel or of its end. */
const RECORD_BYTES = 200

const OK: Response = { kind: 'Ok' }
const key32 = fixed(32)

const channelRecord = record({
  key: key32,
  /** Found when the channel was made: other relays ask for it too. */
  work: count,
  /** Of the last new item. */
  day: u16,
  newest: count,
  head: optional(record({ index: count, time: count, signature: fixed(64) })),
})
type Channel = ValueOf<typeof channelRecord>
type Item = Pick<RequestOf<'DepositFeed'>, 'key' | 'work' | 'item' | 'head'>

/** An item as one relay gives it to another: without the owner's beacon. */
const itemParcel = record({ key: key32, work: count, item: bytes(MAX_FEED_ITEM) })
const purge = record({ key: key32, epoch: count, signature: fixed(64) })

export class Feeds {
  /** In the order in which they were last counted. */
  private readonly sketches = new Map<string, Sketch>()
  private turned: number

  constructor(private readonly setting: Setting) {
    this.turned = this.today()
  }

  readonly handlers: Handlers<'DepositFeed' | 'FetchFeed' | 'FeedBeacon' | 'FeedStats' | 'PurgeFeed'> = {
    // The item's signature and that of the beacon. A new item pays for its bytes.
    DepositFeed: { price: { 'signature check': 2 }, answer: (request, client) => this.keep(request, client) },
    FetchFeed: { price: LITTLE, answer: (request, client) => this.page(request, client) },
    FeedBeacon: { price: LITTLE, answer: (request) => this.hear(request) },
    FeedStats: { price: LITTLE, answer: ({ feed }) => ({ kind: 'Count', count: this.sketches.get(nameOf(feed))?.count ?? 0 }) },
    PurgeFeed: { price: { ...CHECK, ...lasting(RECORD_BYTES) }, answer: (request) => this.purge(request) },
  }

  /** What relays pass on to each other. */
  readonly goods: { item: Goods; purge: Goods } = {
    item: {
      knows: ({ box, id }) => this.isPurged(box) || this.holds(box, indexOf(id)),
      read: ({ box, id }) => {
        const channel = this.channel(box)
        const item = channel && this.setting.feeds.getReadable(itemKey(box, indexOf(id)))
        return item && encode(itemParcel, { key: channel.key, work: channel.work, item })
      },
      take: async (parcel, from) => {
        const answer = await this.keep(decode(itemParcel, parcel), this.setting.links.payer(from), from)
        if (answer.kind === 'Error' && answer.text === REFUSAL.feedFull) throw new NoRoom()
        return answer.kind === 'Ok' || answer.text === REFUSAL.feedPurged || answer.text === REFUSAL.feedTaken
      },
      held: (box) => this.items(box),
    },
    purge: {
      knows: ({ box, id }) => (this.purgeOf(box)?.epoch ?? -1) >= indexOf(id),
      take: async (parcel, from) => (await this.purge({ kind: 'PurgeFeed', ...decode(purge, parcel) }, from)).kind === 'Ok',
      held: (box) => this.purges(box),
    },
  }

  async expire(): Promise<void> {
    const today = this.today()
    if (today - this.turned >= SKETCH_DAYS) {
      for (const sketch of this.sketches.values()) sketch.turn()
      this.turned = today
    }
    await this.expireEnds(today)
    const { feeds } = this.setting
    for await (const some of feeds.entries(recordKey('c'))) {
      for (const [key, value] of some) {
        const { day, newest } = decode(channelRecord, value)
        const feed = key.subarray(1)
        const isSilent = day + KEEP_DAYS < today
        if (isSilent) await feeds.commit([{ key: channelKey(feed) }])
        if (isSilent || newest >= FEED_KEPT_ITEMS) await feeds.clear(itemKey(feed, 0), isSilent ? endOf(feed) : itemKey(feed, oldest(newest)))
      }
    }
  }

  /** Anybody may end channels that never were, so no end is kept for ever. By then nobody has their items either. */
  private async expireEnds(today: number): Promise<void> {
    const { feeds } = this.setting
    for await (const some of feeds.entries(recordKey('x'))) {
      const changes = some.flatMap(([key, value]) => {
        const [high, low] = value.subarray(encode(purge, decode(purge, value)).length)
        // Until now they were kept without a day.
        if (low === undefined) return [{ key: key.slice(), value: gConcat(value, endOfEnd(today)) }]
        return high! * 256 + low < today ? [{ key: key.slice() }] : []
      })
      if (changes.length) await feeds.commit(changes)
    }
  }

  /** Keeps an item of whoever signed it, for good if it is the first at its index. `from`: another relay had it. */
  private async keep(
    { key, work, item, head }: Item, client: Payer, from?: Uint8Array,
  ): Promise<Extract<Response, { kind: 'Ok' | 'Error' }>> {
    const feed = feedId(key, sha256)
    if (this.isPurged(feed)) return error(REFUSAL.feedPurged)
    const index = indexIn(item)
    if (index === undefined) return error('not a channel item')
    const held = this.setting.feeds.getReadable(itemKey(feed, index))
    // Said to an owner who went back to an old copy: to them "ok" would mean that this one is being read.
    if (held && !bytesEq(held, item)) return error(REFUSAL.feedTaken)
    if (held || this.holds(feed, index)) return { kind: 'Ok' }

    const known = this.channel(feed)
    if (!known && !grindHolds(feedWork(key), FEED_WORK_BITS, work)) return error(REFUSAL.work)
    const isSigned = ed25519Verify(key, readFeedItem(item).signature, feedItemStatement(item))
      && (!head || ed25519Verify(key, head.signature, headStatement(index, head.time)))
    if (!isSigned) return error('signature does not fit')
    if (!client.pays(lasting(item.length))) return error(REFUSAL.feedFull)

    const isNewer = head && head.time >= (known?.head?.time ?? 0)
    const channel: Channel = {
      key, work: known?.work ?? work, day: this.today(), newest: Math.max(known?.newest ?? 0, index),
      head: isNewer ? { index, ...head } : known?.head,
    }
    const reference = { box: feed, id: idOf(index) }
    await this.setting.feeds.commit([
      { key: itemKey(feed, index), value: item.slice() },
      { key: channelKey(feed), value: encode(channelRecord, channel) },
      ...this.setting.links.outboxes.feeds.lines('item', reference, { from }),
    ])
    return { kind: 'Ok' }
  }

  private async page({ feed, since, most }: RequestOf<'FetchFeed'>, client: Payer): Promise<Response> {
    // Each time: homes forget who reads elsewhere, and an owner gives each item to other relays.
    this.setting.links.seek('feeds', feed, client)
    const channel = this.channel(feed)
    if (!channel) {
      // Whoever reads it still is told that nothing more will come.
      const { epoch, signature } = this.purgeOf(feed) ?? {}
      return { kind: 'FeedItems', items: [], ...(epoch !== undefined && signature && { end: { epoch, signature } }) }
    }
    const items: Uint8Array[] = []
    const { head } = channel
    let left = FEED_PAGE_BYTES
    const page = (): Response => {
      const bytes = FEED_PAGE_BYTES - left
      return bytes <= SMALL_ANSWER || client.pays({ 'read byte': bytes }) ? { kind: 'FeedItems', items, head } : refusal(REFUSAL.busy)
    }
    for await (const some of this.setting.feeds.between(itemKey(feed, since), endOf(feed), FEED_PAGE_BYTES)) {
      for (const [, item] of some) {
        if (left < item.length || items.length >= Math.min(most, FEED_PAGE_ITEMS)) return page()
        left -= item.length
        items.push(item)
      }
    }
    return page()
  }

  /** The owner ends the channel, for good: what he laid goes, and nothing is taken any more. */
  private async purge({ key, epoch, signature }: RequestOf<'PurgeFeed'>, from?: Uint8Array): Promise<Response> {
    const feed = feedId(key, sha256)
    const last = this.purgeOf(feed)?.epoch ?? -1
    // Another relay may have passed it on before the owner's own word arrives.
    if (epoch === last) return OK
    if (epoch < last) return refusal('a later end of this channel is known')
    if (!ed25519Verify(key, signature, signedPart({ kind: 'PurgeFeed', key, epoch }))) return refusal('signature does not fit')
    if (from && !this.setting.links.payer(from).pays(lasting(RECORD_BYTES))) throw new NoRoom()
    const value = encode(purge, { key, epoch, signature })
    const { feeds, links } = this.setting
    await feeds.commit([
      { key: purgeKey(feed), value: gConcat(value, endOfEnd(this.today())) }, { key: channelKey(feed) },
      ...links.outboxes.feeds.lines('purge', { box: feed, id: idOf(epoch) }, { from, bytes: value }),
    ])
    await feeds.clear(itemKey(feed, 0), endOf(feed))
    this.sketches.delete(nameOf(feed))
    return OK
  }

  private hear({ feed, epoch, token }: RequestOf<'FeedBeacon'>): Response {
    if (Math.abs(epoch - feedEpoch(this.setting.clock())) > 1) return refusal('this clock shows another hour')
    if (!this.channel(feed)) return OK
    const name = nameOf(feed)
    const sketch = this.sketches.get(name) ?? new Sketch()
    sketch.add(token)
    this.sketches.delete(name)
    this.sketches.set(name, sketch)
    if (this.sketches.size > MAX_SKETCHES) this.sketches.delete(this.sketches.keys().next().value!)
    return OK
  }

  /** Also what it let go of because so many newer ones came. */
  private holds(feed: Uint8Array, index: number): boolean {
    const newest = this.channel(feed)?.newest
    return newest !== undefined && (index < oldest(newest) || this.setting.feeds.getReadable(itemKey(feed, index)) !== undefined)
  }

  private async *items(box?: Uint8Array): AsyncGenerator<Reference> {
    for await (const some of this.setting.feeds.entries(recordKey('i', ...(box ? [box] : [])))) {
      for (const [key] of some) yield { box: key.slice(1, 17), id: idOf(decode(index64, key.subarray(17))) }
    }
  }

  private async *purges(box?: Uint8Array): AsyncGenerator<Reference & { bytes: Uint8Array }> {
    for await (const some of this.setting.feeds.entries(recordKey('x', ...(box ? [box] : [])))) {
      for (const [key, value] of some) yield { box: key.slice(1), id: idOf(decode(purge, value).epoch), bytes: value }
    }
  }

  private channel(feed: Uint8Array): Channel | undefined {
    const value = this.setting.feeds.getReadable(channelKey(feed))
    return value && decode(channelRecord, value)
  }

  private purgeOf(feed: Uint8Array): ValueOf<typeof purge> | undefined {
    const value = this.setting.feeds.getReadable(purgeKey(feed))
    return value && decode(purge, value)
  }

  private isPurged(feed: Uint8Array): boolean {
    return this.purgeOf(feed) !== undefined
  }

  private today(): number {
    return dayOf(this.setting.clock())
  }
}

const index64 = bigEndian(8)
const channelKey = (feed: Uint8Array): Uint8Array => recordKey('c', feed)
const purgeKey = (feed: Uint8Array): Uint8Array => recordKey('x', feed)
const itemKey = (feed: Uint8Array, index: number): Uint8Array => recordKey('i', feed, u64be(index))
/** Behind every item of a channel. */
const endOf = (feed: Uint8Array): Uint8Array => recordKey('i', feed, new Uint8Array(9).fill(0xff))
const oldest = (newest: number): number => Math.max(0, newest - FEED_KEPT_ITEMS + 1)
/** Behind the owner's word that his channel is over: until when it is kept. */
function endOfEnd(today: number): Uint8Array {
  const until = today + KEEP_DAYS
  return Uint8Array.of(until >> 8, until)
}
const nameOf = (feed: Uint8Array): string => Buffer.from(feed).toString('latin1')

/** Numbers as relays name them to each other. */
const idOf = (number: number): Uint8Array => encode(bigEndian(16), number)
const indexOf = (id: Uint8Array): number => decode(index64, id.subarray(8))

const error = (text: string): Extract<Response, { kind: 'Error' }> => ({ kind: 'Error', text })

function indexIn(item: Uint8Array): number | undefined {
  try {
    return readFeedItem(item).index
  } catch (failure) {
    if (failure instanceof WireError) return undefined
    throw failure
  }
}
