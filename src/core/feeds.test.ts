/*
 * Follows one channel through its owner's, reader's and relay's side: naming it, posting, opening,
 * splitting large media, moving on and purging. The channel is created once, because creating it
 * includes a search for work. Owner state is a value, not an object: each write returns a new
 * `secret`, and the next write must start from that one. The shared `secret` is therefore put back
 * to the fresh channel before each test, so that each row begins at index 0.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { decodeRequest, FEED_WORK_BITS, feedWork, signedPart, type RequestOf } from '../wire/index.ts'
import { ed25519Verify, grindHolds, sha256 } from './binding.ts'
import {
  feed_beacon_secret, feed_beacon_tok, feed_blob_ref_parse, feed_blob_seal, feed_card_decode, feed_card_encode, feed_create,
  feed_id_of_secret, feed_inline_max, feed_item_hash_of, feed_item_index, feed_item_key, feed_item_open, feed_item_open_key,
  feed_item_prev, feed_item_verify_ok, feed_open_blob_chunk, feed_owner_fast_forward, feed_owner_next_i, feed_post_decode,
  feed_verify_head_ok, FeedPostBuilder, req_purge_feed, type FeedNew,
} from './feeds.ts'
import { account_address } from './addresses.ts'
import { account_new } from './accounts.ts'
import { coreInit } from './start.ts'

/**
 * A whole number of seconds, so the head's time, which is rounded down, equals `NOW / 1000`
 * exactly.
 */
const NOW = Date.UTC(2026, 0, 15, 12)
const NONE = new Uint8Array(0)
let made: FeedNew
let key: Uint8Array
let seed: Uint8Array
let secret: Uint8Array

beforeAll(async () => {
  await coreInit()
  made = feed_create('Night news')
  key = made.feedSignPub
  seed = feed_card_decode(made.card).feedSeed
})
beforeEach(() => { secret = made.secret })

/**
 * Moves the shared `secret` on. Without that, two posts in a row would both be sealed for the same
 * place.
 */
function post(text: string): Uint8Array {
  const builder = new FeedPostBuilder()
  builder.setText(text)
  const done = builder.finish(secret, NOW)
  secret = done.secret
  return itemOf(done.request)
}
const depositOf = (request: Uint8Array) => decodeRequest(request) as RequestOf<'DepositFeed'>
const itemOf = (request: Uint8Array) => depositOf(request).item.slice()

test('a card lets people read, a locator only recognise, and neither is taken for a person', () => {
  const [card, locator] = [made.card, made.locator].map(feed_card_decode)
  expect(card).toMatchObject({ ok: true, subscribeCapable: true, name: 'Night news', canon: made.card, feedId: made.feedId, feedSignPub: key, legacy: false })
  expect(card!.feedSeed.length).toBe(32)
  expect(locator).toMatchObject({ ok: true, subscribeCapable: false, name: 'Night news', feedId: made.feedId, feedSignPub: key, feedSeed: NONE })
  expect(feed_card_encode(key, seed, 'Night news')).toBe(made.card)
  // The last character is swapped for a different one whatever it was: 0 becomes 1, anything else
  // becomes 0. The account's address is well formed and fails only because of its kind.
  const wrong = { 'plain words': 'notaddr', [`${made.card.slice(0, -1)}${made.card.endsWith('0') ? 1 : 0}`]: 'damaged', [account_address(account_new())]: 'notchannel' }
  for (const [text, err] of Object.entries(wrong)) expect(feed_card_decode(text)).toMatchObject({ ok: false, err, canon: '', feedId: NONE })
})

test('posts stand in a row that only their owner can write and only readers can open', () => {
  const [first, second] = [post('good evening'), post('and good night')]
  expect([first, second].map(feed_item_index)).toEqual([0, 1])
  expect(feed_item_prev(second!)).toEqual(feed_item_hash_of(key, first!))
  expect(feed_post_decode(feed_item_open(key, seed, second!))).toMatchObject({ hasText: true, text: 'and good night', mediaLen: 0 })
  expect(feed_post_decode(feed_item_open_key(key, feed_item_key(seed, 1), second!)).text).toBe('and good night')

  const other = feed_create('Other')
  const forged = second!.slice()
  forged[40]! ^= 1
  // Three ways to fail: changed bytes, another channel's key, and bytes that are no item at all,
  // which give false instead of throwing.
  expect([feed_item_verify_ok(key, forged), feed_item_verify_ok(other.feedSignPub, second!), feed_item_verify_ok(key, NONE)]).toEqual([false, false, false])
  // The forged item fails at the signature, before any decryption. The two after it are signed
  // correctly and fail at the content key: one comes from another channel's seed, the other
  // belongs to place 0 while the item stands at 1.
  expect(() => feed_item_open(key, seed, forged)).toThrow()
  expect(() => feed_item_open(key, feed_card_decode(other.card).feedSeed, second!)).toThrow()
  expect(() => feed_item_open_key(key, feed_item_key(seed, 0), second!)).toThrow()
  expect(feed_post_decode(forged)).toMatchObject({ hasText: false, mediaLen: 0 })
})

test('what a relay checks before it keeps an item holds', () => {
  const builder = new FeedPostBuilder()
  builder.setText('x')
  const { request, index } = builder.finish(secret, NOW)
  const { work, head } = depositOf(request)
  expect(grindHolds(feedWork(key), FEED_WORK_BITS, work)).toBe(true)
  const [at, time] = [Number(index), head!.time]
  expect(time).toBe(NOW / 1000)
  // The signature covers index and time together, so moving either by one breaks it.
  expect([[at, time], [at + 1, time], [at, time + 1]].map(([i, t]) => feed_verify_head_ok(key, i!, t!, head!.signature))).toEqual([true, false, false])
  const purge = decodeRequest(req_purge_feed(secret, 7)) as RequestOf<'PurgeFeed'>
  expect(ed25519Verify(key, purge.signature, signedPart(purge))).toBe(true)
})

describe('a medium too large for a post', () => {
  // A chunk holds 49,152 bytes, so 49,153 need a second item and 2,097,152, the largest medium,
  // need 43. Empty data still takes one item, because the loop seals before it compares.
  test.each([[0, 1], [1, 1], [49_152, 1], [49_153, 2], [100_000, 3], [2_097_152, 43]])('of %i bytes takes %i items', (size, items) => {
    const sealed = feed_blob_seal(secret, sha256(), new Uint8Array(size).fill(7), NOW)
    // Valid indexes end at `items - 1`, so asking for `items` gives undefined.
    expect([sealed.count, sealed.refStr, sealed.request(items)]).toEqual([items, `0:${items}:${size}`, undefined])
    expect(feed_owner_next_i(sealed.secret)).toBe(items)
  })

  test('is put together by whoever has its key, and stands before its post', () => {
    // Takes index 0, so the medium fills 1 to 3 and the post that names it comes at 4.
    post('first')
    const data = Uint8Array.from({ length: 100_000 }, (_, i) => i)
    const blobKey = sha256(data)
    const sealed = feed_blob_seal(secret, blobKey, data)
    // Leaving this out would put the next post at index 1, where the first chunk already stands.
    secret = sealed.secret
    const place = feed_blob_ref_parse(sealed.refStr)
    expect(place).toMatchObject({ start: 1, count: 3, size: 100_000 })
    const items = Array.from({ length: 3 }, (_, i) => itemOf(sealed.request(i)!))
    // The chunks have 49,152, 49,152 and 1,696 bytes and join in the order of their indexes.
    expect(items.flatMap((item) => [...feed_open_blob_chunk(key, blobKey, item)])).toEqual([...data])
    expect(() => feed_open_blob_chunk(key, sha256(), items[0]!)).toThrow()
    // Chunks are sealed under the medium's own key, so the read seed, which opens posts, does not
    // open them.
    expect(() => feed_item_open(key, seed, items[0]!)).toThrow()

    const builder = new FeedPostBuilder()
    // The two forms of a medium: the first has a key and a reference and no bytes, the second
    // carries its bytes with a zero key and no reference.
    builder.addMedia(1, 'text/plain', 'notes', data.length, blobKey, sealed.refStr, NONE)
    builder.addMedia(0, 'image/webp', 'small', 3, new Uint8Array(32), '', Uint8Array.of(1, 2, 3))
    const done = builder.finish(secret, NOW)
    expect(done.index).toBe(4n)
    const view = feed_post_decode(feed_item_open(key, seed, itemOf(done.request)))
    // Index 9 is past the end and reads as an empty name, not as an error.
    expect([view.mediaLen, view.hasText, view.mediaRef(0), view.mediaKey(0), view.mediaBytes(1), view.mediaKind(1), view.mediaName(9)])
      .toEqual([2, false, sealed.refStr, blobKey, Uint8Array.of(1, 2, 3), 0, ''])
  })

  test('is refused when it is larger than a channel carries, or its place makes no sense', () => {
    expect(() => feed_blob_seal(secret, sha256(), new Uint8Array(2_097_153))).toThrow()
    expect(() => new FeedPostBuilder().addMedia(0, 'a', 'b', 1, new Uint8Array(32), '', new Uint8Array(feed_inline_max() + 1))).toThrow()
    // The first two lack parts. 49 chunks exceed the limit of 48, and 49,153 bytes do not fit the
    // one chunk claimed. The last start is the largest safe integer, so adding the 48 possible
    // chunks would leave the safe range.
    for (const bad of ['', '1:2', '1:49:2097152', '0:1:49153', 'a:1:1', '-1:1:1', '9007199254740991:1:1']) {
      expect(() => feed_blob_ref_parse(bad), bad).toThrow()
    }
  })
})

test('an owner moves on past what another copy wrote, and never back', () => {
  const item = post('a')
  const ahead = feed_owner_fast_forward(secret, 9, feed_item_hash_of(key, item))
  // An equal index changes nothing: the zero id passed with it is dropped together with the index.
  expect([feed_owner_next_i(ahead), feed_owner_next_i(feed_owner_fast_forward(ahead, 9, new Uint8Array(16)))]).toEqual([9, 9])
  expect(feed_owner_next_i(feed_owner_fast_forward(ahead, 3, new Uint8Array(16)))).toBe(9)
  expect(feed_id_of_secret(ahead)).toEqual(made.feedId)
  secret = ahead
  // The next post links to the id handed over when moving on, not to the last item this copy wrote
  // itself.
  expect(feed_item_prev(post('b'))).toEqual(feed_item_hash_of(key, item))
})

test('a reader counts once however long he reads, and his channels cannot be joined', () => {
  const beacon = feed_beacon_secret()
  // The first two differ only in the epoch, which does not enter the hash; the third differs in
  // the channel id, which does.
  const tokens = [feed_beacon_tok(beacon, made.feedId, 1), feed_beacon_tok(beacon, made.feedId, 2), feed_beacon_tok(beacon, new Uint8Array(16), 1)]
  expect(tokens[0]).toEqual(tokens[1])
  expect(tokens[0]).not.toEqual(tokens[2])
})
