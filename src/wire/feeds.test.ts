/*
 * Writes a channel item from fixed samples and checks its layout, what its signature and its id
 * cover, and which sizes and contents are refused; then the head statement and the hourly epochs.
 */
import { expect, test } from 'vitest'
import { gConcat } from '../base/bytes.ts'
import { WireError } from './codec.ts'
import { feedEpoch, feedId, feedItemId, feedItemStatement, headStatement, MAX_FEED_ITEM, readFeedItem, writeFeedItem } from './feeds.ts'
import { fill, hash } from './samples.fixture.ts'

const [key, previous, sealed, signature] = [fill(32, 1), fill(16, 2), fill(40, 3), fill(64, 4)]

test('a channel item has its fields where relays look for them', () => {
  let signed: Uint8Array | undefined
  const item = writeFeedItem({ index: 0x0102, previous, sealed }, (statement) => {
    signed = statement
    return signature
  })
  expect(item).toEqual(gConcat(Uint8Array.of(0, 0, 0, 0, 0, 0, 1, 2), previous, sealed, signature))
  expect(signed).toEqual(feedItemStatement(item))
  expect(readFeedItem(item)).toEqual({ index: 0x0102, previous, sealed, signature })

  // The flipped bit lies in the signature, so the id covers the signature too, which the signed
  // statement leaves out.
  const changed = item.slice()
  changed[item.length - 1]! ^= 1
  expect(feedItemId(key, changed, hash)).not.toEqual(feedItemId(key, item, hash))
  expect(feedItemId(fill(32, 9), item, hash)).not.toEqual(feedItemId(key, item, hash))
  expect(feedId(key, hash).length).toBe(16)
})

test('what is no item is refused', () => {
  // With 24 bytes before the content and 64 behind it, the item would be one byte above the
  // maximum.
  expect(() => writeFeedItem({ index: 0, previous, sealed: fill(MAX_FEED_ITEM - 87, 3) }, () => signature)).toThrow(RangeError)
  // The least item has 88 bytes. The last case has a fitting length and fails on its index: eight
  // bytes of 0xff exceed 2^53 - 1.
  for (const bad of [fill(0, 0), fill(87, 0), fill(MAX_FEED_ITEM + 1, 0), fill(100, 0xff)]) {
    expect(() => readFeedItem(bad)).toThrow(WireError)
  }
})

test('a beacon says one index and one time, and epochs are whole hours', () => {
  // Joined to strings, since a Set would tell equal arrays apart by reference.
  const said = [[7, 300], [8, 300], [7, 301], [300, 7]].map(([index, time]) => headStatement(index!, time!).join())
  expect(new Set(said).size).toBe(4)
  expect([3_599_999, 3_600_000].map(feedEpoch)).toEqual([0, 1])
})
