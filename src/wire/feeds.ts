/**
 * Channels as relays keep them: signed items in one row, each naming the one before it. Who reads them is nobody's business;
 * what they say is sealed.
 *
 *   offset  size
 *        0     8  index, big-endian; the first is 0
 *        8    16  id of the item before; zeros at index 0
 *       24     …  sealed content
 *      -64    64  signature by the channel's key over all before
 */
import { exactly, gConcat, u64be } from '../base/bytes.ts'
import { HOUR_MS } from '../base/time.ts'
import { bigEndian, count, decode, encode, WireError } from './codec.ts'
import type { Hash } from './parts.ts'
import { label, statement } from './statements.ts'

const SEALED_AT = 24
const SIGNATURE_SIZE = 64
export const FEED_ITEM_LEAST = SEALED_AT + SIGNATURE_SIZE
/** What one page holds at most, whichever comes first. An item always fits one. */
export const FEED_PAGE_ITEMS = 64
export const FEED_PAGE_BYTES = 60_000
export const MAX_FEED_ITEM = FEED_PAGE_BYTES
/** The newest items of a channel that every relay keeps at least. */
export const FEED_KEPT_ITEMS = 16_384

/** Names a channel: whoever has its key knows its id, and no other key fits. */
export const feedId = (key: Uint8Array, hash: Hash): Uint8Array => hash(label('FeedId'), key).slice(0, 16)

export interface FeedItem {
  index: number
  previous: Uint8Array
  sealed: Uint8Array
  signature: Uint8Array
}

export function writeFeedItem({ index, previous, sealed }: Omit<FeedItem, 'signature'>, sign: (statement: Uint8Array) => Uint8Array): Uint8Array {
  const unsigned = gConcat(u64be(index), exactly(previous, 16, 'id of the item before'), sealed)
  if (unsigned.length + SIGNATURE_SIZE > MAX_FEED_ITEM) throw new RangeError('too much for one item')
  return gConcat(unsigned, sign(statement('FeedItem', unsigned)))
}

/** Views. The signature is not checked here: `feedItemStatement` is what it must cover. */
export function readFeedItem(item: Uint8Array): FeedItem {
  if (item.length < FEED_ITEM_LEAST || item.length > MAX_FEED_ITEM) throw new WireError('not a channel item')
  return {
    index: decode(bigEndian(8), item),
    previous: item.subarray(8, SEALED_AT),
    sealed: item.subarray(SEALED_AT, -SIGNATURE_SIZE),
    signature: item.subarray(-SIGNATURE_SIZE),
  }
}

export const feedItemStatement = (item: Uint8Array): Uint8Array => statement('FeedItem', item.subarray(0, -SIGNATURE_SIZE))

/** What the next item names: another channel or any other byte gives another id. */
export const feedItemId = (key: Uint8Array, item: Uint8Array, hash: Hash): Uint8Array =>
  hash(label('FeedItemId'), key, item).slice(0, 16)

/** The owner's word, in Unix seconds, on how far the channel goes. */
export const headStatement = (index: number, time: number): Uint8Array =>
  statement('FeedHead', encode(count, index), encode(count, time))

/** Subscribers are counted by the hour. */
export const feedEpoch = (ms: number): number => Math.floor(ms / HOUR_MS)
