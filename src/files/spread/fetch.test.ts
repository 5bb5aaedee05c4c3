import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { TestFeed } from '../../../relay/caller.ts'
import { hex } from '../../base/bytes.ts'
import { coreInit } from '../../core/index.ts'
import { relays, type RelayEntry } from '../../net/index.ts'
import { decodeRequest, encodeResponse, readFeedItem } from '../../wire/index.ts'
import { ptxFetch } from './fetch.ts'
import type { Wanted } from './job.ts'

const COUNT = 30

let items: Uint8Array[]
let asked: Record<string, number[]>
/** How many questions were open at the same time. */
let most: number
let open: number

type Said = 'piece' | 'missing' | 'damaged' | 'busy' | 'lost' | 'silent'
let says: (url: string, at: number) => Said | Promise<Said>

beforeAll(async () => {
  await coreInit()
  const feed = new TestFeed()
  items = Array.from({ length: COUNT + 1 }, (_, at) => feed.post(Uint8Array.of(at)).item)
})
beforeEach(() => {
  vi.useFakeTimers()
  asked = {}
  most = open = 0
  says = () => 'piece'
  relays.splice(0, relays.length, ...[1, 2, 3, 4, 5].map((n) => `r${n}`).map((url) => ({ url, anonCh: { ready: () => true, rpc: (request: Uint8Array) => answer(url, request) } }) as unknown as RelayEntry))
})
afterEach(() => {
  relays.length = 0
  vi.useRealTimers()
})

async function answer(url: string, bytes: Uint8Array): Promise<Uint8Array> {
  const request = decodeRequest(bytes)
  if (request.kind !== 'FetchFeed') throw new Error(request.kind)
  const at = Number(request.since)
  ;(asked[url] ??= []).push(at)
  most = Math.max(most, ++open)
  try {
    const said = await says(url, at)
    if (said === 'silent') await new Promise((_, reject) => setTimeout(() => reject(new Error('rpc timeout')), 12_000))
    if (said === 'lost') throw new Error('not connected')
    if (said === 'busy') return encodeResponse({ kind: 'Error', text: 'rate limited' })
    return encodeResponse({ kind: 'FeedItems', items: [items[said === 'missing' ? COUNT : at]!], head: undefined })
  } finally {
    open--
  }
}

let run = 0
async function fetched(more: Partial<Wanted> = {}, forMs = 120_000) {
  const pieces: number[] = []
  const done = ptxFetch({
    feed: hex(Uint8Array.of(run++)).padStart(32, '0'), start: 0, count: COUNT, max: COUNT,
    open: (item) => Uint8Array.of(readFeedItem(item).index),
    store: (at, piece) => !!(pieces[at] = piece[0]! + 1),
    ...more,
  })
  const from = performance.now()
  let tookMs = 0
  void done.then(() => (tookMs = performance.now() - from))
  await vi.advanceTimersByTimeAsync(forMs)
  return { v: (await done).v, pieces: pieces.map((piece) => piece - 1), tookMs }
}
const all = Array.from({ length: COUNT }, (_, at) => at)

test('three relays share a blob, a few pieces at a time, and the others hear nothing of it', async () => {
  expect(await fetched()).toMatchObject({ v: 'ok', pieces: all })
  expect(Object.values(asked).map(({ length }) => length).sort()).toEqual([10, 10, 10])
  expect(most).toBeLessThanOrEqual(6)
})

test('what one lost another gives, and whoever lost much is hardly asked any more', async () => {
  let empty = ''
  says = (url) => ((empty ||= url) === url ? 'missing' : 'piece')
  expect(await fetched()).toMatchObject({ v: 'ok', pieces: all })
  expect(asked[empty]!.length).toBeLessThan(6)
})

test('one that never answers costs some seconds, not the blob', async () => {
  let silent = ''
  says = (url) => ((silent ||= url) === url ? 'silent' : 'piece')
  const { v, pieces, tookMs } = await fetched()
  expect([v, pieces]).toEqual(['ok', all])
  expect(tookMs).toBeLessThan(10_000)
})

test('where the line gets slow, pieces come one or two at a time, so that a text in between is not late', async () => {
  says = (_, at) => {
    if (at === 25) most = 0
    // What is asked for together shares the line.
    return new Promise((resolve) => setTimeout(resolve, at < 10 ? 100 : 1200 * open, 'piece'))
  }
  expect(await fetched()).toMatchObject({ v: 'ok', pieces: all })
  expect(most).toBeLessThanOrEqual(2)
})

test('a relay that is asked too much gets a rest, and is not taken for one that has nothing', async () => {
  const since: Record<string, number> = {}
  says = (url) => {
    const from = (since[url] ??= performance.now())
    return performance.now() - from < 3000 ? 'busy' : 'piece'
  }
  expect(await fetched()).toMatchObject({ v: 'ok', pieces: all })
  expect(Object.values(asked).flat().length).toBeLessThan(COUNT + 25)
})

test.each<[string, Said | ((url: string) => Said), string]>([
  ['nobody has it', 'missing', 'gone'],
  ['one has something else, the others nothing', (url) => (url === 'r2' ? 'damaged' : 'missing'), 'bad'],
  ['nobody is in reach', 'lost', 'net'],
  ['one may have it, and is busy', (url) => (url === 'r2' ? 'busy' : 'missing'), 'net'],
])('when %s, that is what is said', async (_, said, verdict) => {
  says = typeof said === 'string' ? () => said : said
  const refuse = (item: Uint8Array): Uint8Array => {
    if (verdict === 'bad') throw new Error('forged')
    return item
  }
  expect((await fetched({ open: refuse })).v).toBe(verdict)
})

test('more bytes than were announced end it, and so does a store that is full', async () => {
  expect((await fetched({ max: COUNT - 1 })).v).toBe('big')
  expect((await fetched({ store: () => false })).v).toBe('store')
  expect((await fetched({ store: () => Promise.reject(new Error('quota')) })).v).toBe('store')
})
