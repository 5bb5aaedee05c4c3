import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { randomBytes } from '../../src/core/index.ts'
import { feedEpoch, readFeedItem, type Response } from '../../src/wire/index.ts'
import { Caller, keyOf, TestFeed } from '../caller.ts'
import { startRelay, type Relay } from '../index.ts'

const OK: Response = { kind: 'Ok' }
const error = (text: string): Response => ({ kind: 'Error', text })
let data: string
let relay: Relay
let time: number
let caller: Caller
const start = async () => {
  relay = await startRelay({ data, port: false, clock: () => time })
  caller = await Caller.connect(relay.connect(), keyOf(relay.line))
  await caller.ask({ kind: 'Hello', anonymous: true })
}
beforeEach(async () => {
  time = Date.UTC(2026, 0, 10, 12)
  data = await mkdtemp(join(tmpdir(), 'zelna-feeds-'))
  await start()
})
afterEach(async () => {
  await relay.stop()
  await rm(data, { recursive: true })
})

const page = async (feed: TestFeed, since = 0, most = 64) => {
  const answer = await caller.ask({ kind: 'FetchFeed', feed: feed.id, since, most })
  if (answer.kind !== 'FeedItems') throw new Error(JSON.stringify(answer))
  return { indices: answer.items.map((item) => readFeedItem(item).index), head: answer.head, items: answer.items }
}

test('items are handed out in their order from any place, as many as one page holds, with the newest beacon', async () => {
  const feed = new TestFeed()
  const posts = [...Array.from({ length: 5 }, () => feed.post(randomBytes(300), 100)), feed.post(randomBytes(49_000), 101), feed.post(randomBytes(49_000), 102)]
  // Also when they come in another order, as after a relay was away.
  for (const at of [0, 2, 1, 3, 4, 6, 5]) expect(await caller.ask(posts[at]!)).toEqual(OK)
  expect(await page(feed)).toMatchObject({ indices: [0, 1, 2, 3, 4, 5], head: { index: 6, time: 102 } })
  expect((await page(feed, 6)).indices).toEqual([6])
  expect((await page(feed, 1, 2)).indices).toEqual([1, 2])
  expect(await page(feed, 7)).toMatchObject({ indices: [], head: { index: 6 } })
  expect(await page(new TestFeed())).toMatchObject({ indices: [], head: undefined })
  await relay.stop()
  await start()
  expect((await page(feed)).indices).toHaveLength(6)
})

test('only the owner adds to a channel, only with work when it is new, and the first item at a place stays', async () => {
  const [feed, stranger] = [new TestFeed(), new TestFeed()]
  const first = feed.post(randomBytes(100))
  expect((await caller.ask({ ...first, work: 1 })).kind).toBe('Error')
  expect(await caller.ask(first)).toEqual(OK)
  expect(await caller.ask(first)).toEqual(OK)
  const forged = { ...feed.post(randomBytes(100)), item: stranger.post(randomBytes(100)).item }
  forged.item[7] = 1
  expect(await caller.ask(forged)).toEqual(error('signature does not fit'))
  const other = new TestFeed()
  Object.assign(other, { seed: feed.seed, key: feed.key, id: feed.id })
  // An owner who went back to an old copy must not take it for published.
  expect(await caller.ask({ ...other.post(randomBytes(50)), work: first.work })).toEqual(error('channel index taken'))
  expect((await page(feed)).items.map((item) => item.slice())).toEqual([first.item])
})

test('a purge empties a channel for good, by its owner only, and outlives a restart', async () => {
  const feed = new TestFeed()
  await caller.ask(feed.post(randomBytes(100)))
  expect((await caller.ask({ ...feed.purge(7), signature: new TestFeed().purge(7).signature })).kind).toBe('Error')
  expect(await caller.ask(feed.purge(7))).toEqual(OK)
  expect(await page(feed)).toMatchObject({ indices: [], head: undefined })
  await relay.stop()
  await start()
  expect(await caller.ask(feed.post(randomBytes(100)))).toEqual(error('channel purged'))
  expect((await caller.ask(feed.purge(6))).kind).toBe('Error')
})

test('a silent channel goes after a year, and a long one keeps its newest 16,384 items', async () => {
  const [silent, long] = [new TestFeed(), new TestFeed()]
  await caller.ask(silent.post(randomBytes(100)))
  for (let i = 0; i < 3; i++) await caller.ask(long.post(randomBytes(100)))
  Object.assign(long, { next: 16_385 })
  time += 360 * 86_400_000
  await caller.ask(long.post(randomBytes(100)))
  time += 10 * 86_400_000
  await relay.upkeep()
  expect((await page(silent)).indices).toEqual([])
  expect((await page(long)).indices).toEqual([2, 16_385])
})

test('subscribers are counted once each, however often they say that they are there', async () => {
  const feed = new TestFeed()
  await caller.ask(feed.post(randomBytes(100)))
  const epoch = feedEpoch(time)
  const tokens = Array.from({ length: 500 }, () => randomBytes(16))
  for (const token of [...tokens, ...tokens]) await caller.ask({ kind: 'FeedBeacon', feed: feed.id, epoch, token })
  const counted = async () => ((await caller.ask({ kind: 'FeedStats', feed: feed.id })) as { count: number }).count
  expect(Math.abs((await counted()) - 500)).toBeLessThan(40)
  expect((await caller.ask({ kind: 'FeedBeacon', feed: feed.id, epoch: epoch + 5, token: randomBytes(16) })).kind).toBe('Error')
  for (let i = 0; i < 2; i++) {
    time += 16 * 86_400_000
    await relay.upkeep()
  }
  expect(await counted()).toBe(0)
})
