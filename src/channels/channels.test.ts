import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { plugIndexedDB } from '../base/indexed.ts'
import { sleep, waits } from '../base/time.ts'
import { coreInit, randomBytes } from '../core/index.ts'
import { TestFeed } from '../../relay/caller.ts'
import { recordReplaced } from '../state/news.ts'
import { run } from '../state/run.ts'
import { clearState, state } from '../state/state.ts'
import type { ChannelRecord } from '../state/types.ts'
import { loadFileWhole } from '../store/index.ts'
import { decodeResponse, encodeResponse, readFeedItem, REFUSAL, type Request } from '../wire/index.ts'
import { openHouses, type House } from '../../test/houses.ts'
import {
  createChannel, deleteChannel, feedBlobFetch, flushChannelOutboxes, healChannelOnRelays, pollChannels, pollOneChannel, repostChannelPost,
  sendPost, subscribeCard,
} from './index.ts'

const disk = vi.hoisted(() => ({ isDead: false }))
vi.mock('../vault/index.ts', async (real) => ({
  ...(await real<object>()), amSecondary: () => false, save() {}, saveSoft() {}, saveAhead: async () => !disk.isDead, vaultDurable: async () => true,
}))

beforeAll(async () => {
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  await coreInit()
})
let houses: House[]
let end: () => Promise<void>
beforeEach(async () => {
  plugIndexedDB(new IDBFactory())
  clearState()
  ;({ houses, end } = await openHouses(3))
})
afterEach(() => {
  waits.scale = 1
  return end()
})

type Own = typeof state.channels
const own = (): ChannelRecord => Object.values(state.channels)[0]!
/** Somebody else at the same relays. */
function reader(card: string): { c: ChannelRecord; be(): void } {
  const before = state.channels
  state.channels = {}
  const done = subscribeCard(card)
  if ('err' in done) throw new Error(done.err)
  const mine: Own = state.channels
  state.channels = before
  return { c: mine[done.id]!, be: () => void (state.channels = mine) }
}
const drained = () => vi.waitFor(async () => {
  await flushChannelOutboxes()
  expect(state._outqTotal).toBe(0)
}, 20_000)
const texts = (c: ChannelRecord) => c.posts.map(({ text }) => text)

test('what the owner posts is read by whoever has the link, with its pictures and files', async () => {
  createChannel('News')
  const { c, be } = reader(own().card)
  expect(c.name).toBe('News')
  const [photo, film] = [randomBytes(9000), randomBytes(120_000)]
  const file = (bytes: Uint8Array, name: string, mime: string) => ({ bytes: new Blob([bytes as BlobPart]), name, mime })
  expect(await sendPost(own().id, ' Hello ')).toBe(true)
  expect(await sendPost(own().id, 'Look', [file(photo, 'a.webp', 'image/webp'), file(film, 'b.pdf', 'application/pdf')])).toBe(true)
  await drained()
  expect(own().posts.map(({ i, pend }) => [i, pend])).toEqual([[0, undefined], [4, undefined]])
  be()
  expect(await pollOneChannel(c)).toBe(true)
  expect(texts(c)).toEqual(['Hello', 'Look'])
  expect(await loadFileWhole(c.posts[1]!.media[0]!.blobId!)).toEqual(photo)
  const medium = c.posts[1]!.media[1]!
  expect(await feedBlobFetch(c, medium)).toMatch(/^blob:/)
  expect(await loadFileWhole(medium.blobId!)).toEqual(film)
  expect([c.unread, c.cursor, c.suspect]).toEqual([2, 5, false])
  expect(run.saveWedged).toBe(false)
})

test('words are not published without the file that they speak of', async () => {
  createChannel('News')
  const film = { bytes: new Blob([new Uint8Array(3_000_000)]), name: 'film.mp4', mime: 'video/mp4' }
  const note = { bytes: new Blob(['x']), name: 'a.txt', mime: 'text/plain' }
  expect(await sendPost(own().id, 'Look', [note, film])).toBe(false)
  expect([own().posts, own().outq]).toEqual([[], undefined])
})

/** The record as it lay on the disk at this moment. */
const copyOf = (c: ChannelRecord): ChannelRecord => structuredClone(c)

test('an owner who went back to an old copy writes on behind what relays already have', async () => {
  createChannel('News')
  const { c, be } = reader(own().card)
  await sendPost(own().id, 'one')
  await drained()
  const old = copyOf(own())
  await sendPost(own().id, 'two')
  await sendPost(own().id, 'three')
  await drained()

  state.channels = { [old.id]: old }
  recordReplaced.emit({ identityChanged: false })
  expect(await sendPost(old.id, 'four')).toBe(true)
  await drained()
  await pollOneChannel(old)
  expect(texts(old)).toEqual(['one', 'two', 'three', 'four'])
  be()
  await pollOneChannel(c)
  expect([texts(c), c.suspect]).toEqual([['one', 'two', 'three', 'four'], false])
})

test('what such an owner wrote without a connection is not laid over newer posts, and can be published again', async () => {
  createChannel('News')
  const old = copyOf(own())
  await sendPost(own().id, 'one')
  await drained()
  state.channels = { [old.id]: old }
  recordReplaced.emit({ identityChanged: false })
  for (const house of houses) house.up = false
  expect(await sendPost(old.id, 'unheard')).toBe(true)
  for (const house of houses) house.up = true
  await drained()
  const [unheard] = old.posts
  expect([unheard!.text, unheard!.lost, unheard!.pend]).toEqual(['unheard', 1, undefined])
  await repostChannelPost(old, unheard!)
  await drained()
  await pollOneChannel(old)
  expect(texts(old)).toEqual(['one', 'unheard'])
})

test('a relay that forges, hides and repeats keeps nobody from reading', async () => {
  createChannel('News')
  const { c, be } = reader(own().card)
  for (const text of ['one', 'two', 'three']) await sendPost(own().id, text)
  await drained()
  const item = new TestFeed().post(randomBytes(200)).item
  const forged = (index: number): Uint8Array => {
    const copy = item.slice()
    new DataView(copy.buffer).setBigUint64(0, BigInt(index))
    return copy
  }
  let oldest: Uint8Array | undefined
  // The same old item, a page without an end, and the far future.
  houses[0]!.lies = (request, answer) => {
    if (request.kind !== 'FetchFeed') return answer
    const read = decodeResponse(answer)
    if (read.kind === 'FeedItems') oldest ??= read.items[0]?.slice()
    const endless = Array.from({ length: 40 }, (_, at) => forged(Number(request.since) + at))
    return encodeResponse({ kind: 'FeedItems', items: [...(oldest ? [oldest] : []), ...endless, forged(2 ** 50)], head: undefined })
  }
  be()
  await pollOneChannel(c)
  expect([texts(c), c.cursor]).toEqual([['one', 'two', 'three'], 3])
  houses[0]!.asked.length = 0
  await pollOneChannel(c)
  expect(houses[0]!.asked).toHaveLength(1)
})

test('a relay that never answers keeps nobody from reading a long row', async () => {
  waits.scale = 0.01
  createChannel('News')
  const { c, be } = reader(own().card)
  await sendPost(own().id, 'Look', [{ bytes: new Blob([randomBytes(200_000) as BlobPart]), name: 'a.pdf', mime: 'application/pdf' }])
  await drained()
  houses[0]!.lies = () => new Promise<never>(() => {})
  be()
  await pollOneChannel(c)
  expect([texts(c), houses[0]!.asked.filter(({ kind }) => kind === 'FetchFeed').length]).toEqual([['Look'], 1])
})

test('relays that lost everything get the channel back from its owner, a new reader the old posts, and then all is quiet', async () => {
  createChannel('News')
  for (const text of ['one', 'two', 'three']) await sendPost(own().id, text)
  await drained()
  await end()
  ;({ houses, end } = await openHouses(2))
  const { c, be } = reader(own().card)
  expect(await healChannelOnRelays(own())).toMatchObject({ restored: 6, relays: 2, leftover: 0 })
  be()
  await pollChannels()
  expect([texts(c), c.suspect]).toEqual([['one', 'two', 'three'], false])
  for (const house of houses) house.asked.length = 0
  // A minute for the deposits, whose clock runs fast here.
  await sleep(300)
  expect(houses.flatMap(({ asked }) => asked)).toEqual([])
})

test('an item that a relay gets later than the ones behind it is still read', async () => {
  createChannel('News')
  const { c, be } = reader(own().card)
  for (const text of ['one', 'two', 'three']) await sendPost(own().id, text)
  await drained()
  const withhold = (request: Request, answer: Uint8Array): Uint8Array => {
    const read = decodeResponse(answer)
    return request.kind === 'FetchFeed' && read.kind === 'FeedItems'
      ? encodeResponse({ ...read, items: read.items.filter((item) => readFeedItem(item).index !== 1) })
      : answer
  }
  for (const house of houses) house.lies = withhold
  be()
  await pollOneChannel(c)
  expect(texts(c)).toEqual(['one', 'three'])
  for (const house of houses) house.lies = undefined
  await pollOneChannel(c)
  expect([texts(c), c.holes]).toEqual([['one', 'two', 'three'], undefined])
})

test('a post is lost only when its stored bytes are gone for sure', async () => {
  createChannel('News')
  const c = own()
  for (const house of houses) house.up = false
  const bytes = randomBytes(60_000)
  await sendPost(c.id, 'x', [{ bytes: new Blob([bytes as BlobPart]), name: 'a', mime: 'text/plain' }])
  const stored = new IDBFactory()
  plugIndexedDB({ open: () => { throw new Error('blocked') } } as unknown as IDBFactory)
  for (const house of houses) house.up = true
  await flushChannelOutboxes()
  expect([c.outq?.length, c.posts[0]!.lost]).toEqual([3, undefined])
  plugIndexedDB(stored)
  await drained()
  expect([c.outq?.length, c.posts[0]!.lost]).toEqual([undefined, 1])
})

test('a power cut right after a file left, before that was saved, costs no post', async () => {
  createChannel('News')
  const { c, be } = reader(own().card)
  const { id } = own()
  await sendPost(id, 'x', [{ bytes: new Blob([randomBytes(60_000) as BlobPart]), name: 'a', mime: 'text/plain' }])
  const saved = copyOf(own())
  disk.isDead = true
  await drained()
  disk.isDead = false
  state.channels[id] = saved
  state._outqTotal = saved.outq!.length
  recordReplaced.emit({ identityChanged: false })
  await drained()
  expect(saved.posts).toMatchObject([{ text: 'x' }])
  expect([saved.posts[0]!.lost, saved.posts[0]!.pend]).toEqual([undefined, undefined])
  be()
  await pollOneChannel(c)
  expect(texts(c)).toEqual(['x'])
})

test('a relay that calls a place taken, where nothing stands, costs no post', async () => {
  createChannel('News')
  const c = own()
  houses[2]!.up = false
  houses[0]!.lies = ({ kind }, answer) => (kind === 'DepositFeed' ? encodeResponse({ kind: 'Error', text: REFUSAL.feedTaken }) : answer)
  await sendPost(c.id, 'one')
  await vi.waitFor(async () => {
    await flushChannelOutboxes()
    expect(c.outq?.[0]?.tries).toBeGreaterThan(1)
  })
  houses[0]!.lies = undefined
  await drained()
  expect(c.posts).toMatchObject([{ i: 0, text: 'one' }])
  expect([c.posts[0]!.lost, c.posts[0]!.pend]).toEqual([undefined, undefined])
})

test('a deleted channel stays on the owner’s device until relays know of its end', async () => {
  createChannel('News')
  const { id } = own()
  await sendPost(id, 'one')
  await drained()
  for (const house of houses) house.up = false
  await deleteChannel(id)
  expect([own().purge?.length, own().posts]).toEqual([expect.any(Number), []])
  for (const house of houses) house.up = true
  await pollChannels()
  expect(state.channels).toEqual({})
  expect(houses.filter(({ asked }) => asked.some(({ kind }) => kind === 'PurgeFeed'))).toHaveLength(3)
})
