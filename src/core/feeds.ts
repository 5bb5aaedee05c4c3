/**
 * Channels. One writer signs and numbers items; relays keep the row, and readers open it. Three rights stay apart:
 *
 *   owner blob   writes: the signing key, the read seed, and where the row ends
 *   read seed    opens posts: key of post i = HKDF(seed, none, FEED POST | i). One key opens one post, and is how a single
 *                post is passed on
 *   signing key  recognises items, and opens none
 *
 * A large medium rides in items of its own, sealed under a key that the post names. What is sealed is bound to its channel
 * and place. The nonce is random: a device put back to an old copy may seal one place twice, and both stay secret.
 */
import { bytesEq, dec, enc, exactly, gConcat, NOTHING, u64be } from '../base/bytes.ts'
import {
  bytes, count, encodeRequest, FEED_WORK_BITS, feedEpoch, feedId, feedItemId, feedItemStatement, feedWork, fixed,
  headStatement, list, MAX_FEED_ITEM, readFeedItem, record, signedPart, u8, utf8, writeFeedItem, type FeedItem,
  type RequestOf, type ValueOf,
} from '../wire/index.ts'
import { readAddress, writeAddress, type AddressError } from './address-text.ts'
import {
  aeadOpen, aeadSeal, ed25519Public, ed25519Sign, ed25519Verify, grind, hkdfSha256, NONCE_LENGTH, randomBytes, sha256, started,
} from './binding.ts'
import { blob } from './blobs.ts'
import { LABELS } from './labels.ts'
import { result, type CoreResult } from './objects.ts'

/** A picture of a face fits, and a post with one stays far below what an item holds. */
const INLINE_MAX = 20_480
const MEDIA_MAX = 2 ** 21
const CHUNK_SIZE = 49_152
const MAX_CHUNKS = 48
const MAX_MEDIA = 32
/** In an address the name has one length byte less than this. */
const MAX_NAME_BYTES = 256

export const feed_inline_max = (): number => INLINE_MAX
export const feed_media_max = (): number => MEDIA_MAX
export const feed_blob_chunk_size = (): number => CHUNK_SIZE
export const feed_max_blob_chunks = (): number => MAX_CHUNKS

// ── Who owns a channel, and the texts that name it ───────────────────────────────────────────────────────────────

const ownerLayout = record({
  signSeed: fixed(32),
  readSeed: fixed(32),
  /** Found once, shown with every item: relays take no channel without it. */
  work: count,
  next: count,
  /** Id of the newest item; zeros before the first. */
  head: fixed(16),
  name: utf8(MAX_NAME_BYTES),
})
type Owner = ValueOf<typeof ownerLayout>
const owner = blob('channel', ownerLayout)

export interface FeedNew extends CoreResult {
  readonly secret: Uint8Array
  readonly card: string
  readonly locator: string
  readonly feedId: Uint8Array
  readonly feedSignPub: Uint8Array
}

export interface FeedCardInfo extends CoreResult {
  readonly ok: boolean
  readonly err: '' | AddressError | 'notchannel'
  readonly canon: string
  readonly feedId: Uint8Array
  readonly feedSignPub: Uint8Array
  /** Empty in a locator: it names a channel, and cannot read it. */
  readonly feedSeed: Uint8Array
  readonly name: string
  readonly legacy: boolean
  readonly subscribeCapable: boolean
}

/** Takes a while: the work that relays ask for is done here. */
export function feed_create(name: string): FeedNew {
  if (enc(name).length > MAX_NAME_BYTES) throw new RangeError('core: the name of the channel is too long')
  const signSeed = randomBytes(32)
  const key = ed25519Public(signSeed)
  const work = grind(feedWork(key), FEED_WORK_BITS, 0, Number.MAX_SAFE_INTEGER)
  const secret = owner.write({ signSeed, readSeed: randomBytes(32), work, next: 0, head: new Uint8Array(16), name })
  signSeed.fill(0)
  return result<FeedNew>('FeedNew', {
    secret, card: feed_card(secret), locator: feed_locator(secret), feedId: feedId(key, sha256), feedSignPub: key,
  })
}

export const feed_card_encode = (feed_sign_pub: Uint8Array, feed_seed: Uint8Array, name: string): string =>
  writeAddress('channel', gConcat(exactly(feed_sign_pub, 32, 'channel key'), exactly(feed_seed, 32, 'read seed'), enc(name)))

export const feed_locator_pub = (feed_id: Uint8Array, feed_sign_pub: Uint8Array, name: string): string =>
  writeAddress('locator', gConcat(exactly(feed_id, 16, 'channel id'), exactly(feed_sign_pub, 32, 'channel key'), enc(name)))

export function feed_card(secret: Uint8Array): string {
  const { readSeed, name } = owner.read(secret)
  return feed_card_encode(feed_sign_pub_of_secret(secret), readSeed, name)
}

export const feed_locator = (secret: Uint8Array): string =>
  feed_locator_pub(feed_id_of_secret(secret), feed_sign_pub_of_secret(secret), owner.read(secret).name)

export const feed_sign_pub_of_secret = (secret: Uint8Array): Uint8Array => ed25519Public(owner.read(secret).signSeed)
export const feed_id_of_secret = (secret: Uint8Array): Uint8Array => feedId(feed_sign_pub_of_secret(secret), sha256)

export function feed_card_decode(card: string): FeedCardInfo {
  started()
  const address = readAddress(card)
  const refuse = (err: FeedCardInfo['err']) => result<FeedCardInfo>('FeedCardInfo', {
    ok: false, err, canon: '', feedId: NOTHING, feedSignPub: NOTHING, feedSeed: NOTHING, name: '', legacy: false, subscribeCapable: false,
  })
  if (typeof address === 'string') return refuse(address)
  const { kind, body, legacy } = address
  if (kind !== 'channel' && kind !== 'locator') return refuse('notchannel')
  const whole = kind === 'channel'
  const key = whole ? body.slice(0, 32) : body.slice(16, 48)
  const id = feedId(key, sha256)
  // A locator that names another key's channel would make its reader trust the wrong writer.
  if (!whole && !bytesEq(id, body.subarray(0, 16))) return refuse('damaged')
  return result<FeedCardInfo>('FeedCardInfo', {
    ok: true, err: '', canon: writeAddress(kind, body), feedId: id, feedSignPub: key,
    feedSeed: whole ? body.slice(32, 64) : NOTHING, name: dec(body.subarray(whole ? 64 : 48)), legacy, subscribeCapable: whole,
  })
}

// ── Items ────────────────────────────────────────────────────────────────────────────────────────────────────────

const place = (key: Uint8Array, index: number): Uint8Array => gConcat(feedId(key, sha256), u64be(index))

function sealAt(key: Uint8Array, index: number, contentKey: Uint8Array, plain: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_LENGTH)
  return gConcat(nonce, aeadSeal(contentKey, nonce, plain, place(key, index)))
}

/** Proves that the owner wrote just this at just this place. */
function openItem(key: Uint8Array, item: Uint8Array, keyOf: (index: number) => Uint8Array): Uint8Array {
  const { index, sealed } = readFeedItem(item)
  if (!feed_item_verify_ok(key, item)) throw new Error('core: the item is not signed by its channel')
  return aeadOpen(keyOf(index), sealed.subarray(0, NONCE_LENGTH), sealed.subarray(NONCE_LENGTH), place(key, index))
}

/** The next item, and the owner after it. */
function append(state: Owner, key: Uint8Array, sealed: Uint8Array, nowMs?: number): { request: Uint8Array; state: Owner } {
  const sign = (statement: Uint8Array) => ed25519Sign(state.signSeed, key, statement)
  const item = writeFeedItem({ index: state.next, previous: state.head, sealed }, sign)
  const time = nowMs === undefined ? undefined : Math.floor(nowMs / 1000)
  const head = time === undefined ? undefined : { time, signature: sign(headStatement(state.next, time)) }
  return {
    request: encodeRequest({ kind: 'DepositFeed', key, work: state.work, head, item }),
    state: { ...state, next: state.next + 1, head: feedItemId(key, item, sha256) },
  }
}

export const feed_item_index = (item: Uint8Array): number => readFeedItem(item).index
export const feed_item_prev = (item: Uint8Array): Uint8Array => readFeedItem(item).previous.slice()
export function feed_item_hash_of(feed_sign_pub: Uint8Array, item: Uint8Array): Uint8Array {
  readFeedItem(item)
  return feedItemId(exactly(feed_sign_pub, 32, 'channel key'), item, sha256)
}

export function feed_item_verify_ok(feed_sign_pub: Uint8Array, item: Uint8Array): boolean {
  started()
  let read: FeedItem
  try {
    read = readFeedItem(item)
  } catch {
    return false
  }
  return ed25519Verify(feed_sign_pub, read.signature, feedItemStatement(item))
}

export const feed_item_key = (feed_seed: Uint8Array, index: number): Uint8Array =>
  hkdfSha256(exactly(feed_seed, 32, 'read seed'), NOTHING, [LABELS.feedPost, u64be(index)], 32)

export const feed_item_open = (feed_sign_pub: Uint8Array, feed_seed: Uint8Array, item: Uint8Array): Uint8Array =>
  openItem(feed_sign_pub, item, (index) => feed_item_key(feed_seed, index))
export const feed_item_open_key = (feed_sign_pub: Uint8Array, k_i: Uint8Array, item: Uint8Array): Uint8Array =>
  openItem(feed_sign_pub, item, () => k_i)

export function feed_verify_head_ok(feed_sign_pub: Uint8Array, head_i: number, ts: number, sig: Uint8Array): boolean {
  started()
  return Number.isSafeInteger(head_i) && head_i >= 0 && Number.isSafeInteger(ts) && ts >= 0
    && ed25519Verify(feed_sign_pub, sig, headStatement(head_i, ts))
}

// ── Posts ────────────────────────────────────────────────────────────────────────────────────────────────────────

const postLayout = record({
  text: utf8(MAX_FEED_ITEM),
  media: list(record({
    /** 0 picture, 1 file, 2 the channel's own picture. */
    kind: u8, mime: utf8(255), name: utf8(1024), size: count,
    /** Of a medium in items of its own, and where they are; zeros and nothing when its bytes are here. */
    key: fixed(32), ref: utf8(64), bytes: bytes(INLINE_MAX),
  }), MAX_MEDIA),
})
const post = blob('post', postLayout)
type Medium = ValueOf<typeof postLayout>['media'][number]

export interface FeedPostResult extends CoreResult {
  readonly feedId: Uint8Array
  readonly index: bigint
  readonly request: Uint8Array
  /** Saved before the request leaves: sealed twice, a place holds whatever arrives first. */
  readonly secret: Uint8Array
}

export class FeedPostBuilder {
  #text = ''
  readonly #media: Medium[] = []

  setText(text: string): void {
    this.#text = text
  }

  addMedia(kind: number, mime: string, name: string, size: number, key: Uint8Array, blob_ref: string, inline: Uint8Array): void {
    if (this.#media.length >= MAX_MEDIA) throw new RangeError('core: too many media for one post')
    if (!(kind >= 0 && kind <= 2) || !(size >= 0 && size <= MEDIA_MAX) || inline.length > INLINE_MAX) {
      throw new RangeError('core: not a medium for a post')
    }
    this.#media.push({ kind, mime, name, size, key: exactly(key, 32, 'media key').slice(), ref: blob_ref, bytes: inline.slice() })
  }

  finish(secret: Uint8Array, now_ms: number): FeedPostResult {
    const state = owner.read(secret)
    const key = ed25519Public(state.signSeed)
    const plain = post.write({ text: this.#text, media: this.#media })
    const next = append(state, key, sealAt(key, state.next, feed_item_key(state.readSeed, state.next), plain), now_ms)
    return result<FeedPostResult>('FeedPostResult', {
      feedId: feedId(key, sha256), index: BigInt(state.next), request: next.request, secret: owner.write(next.state),
    })
  }
}

export interface FeedPostView extends CoreResult {
  readonly hasText: boolean
  readonly text: string
  readonly mediaLen: number
  mediaKind(i: number): number
  mediaMime(i: number): string
  mediaName(i: number): string
  mediaSize(i: number): number
  mediaKey(i: number): Uint8Array
  mediaRef(i: number): string
  mediaBytes(i: number): Uint8Array
}

/** Bytes that are no post read as an empty one. */
export function feed_post_decode(plaintext: Uint8Array): FeedPostView {
  started()
  let read: ValueOf<typeof postLayout>
  try {
    read = post.read(plaintext.slice())
  } catch {
    read = { text: '', media: [] }
  }
  const { text, media } = read
  return result<FeedPostView>('FeedPostView', {
    hasText: text !== '', text, mediaLen: media.length,
    mediaKind: (i) => media[i]?.kind ?? 1, mediaMime: (i) => media[i]?.mime ?? '', mediaName: (i) => media[i]?.name ?? '',
    mediaSize: (i) => media[i]?.size ?? 0, mediaKey: (i) => media[i]?.key.slice() ?? NOTHING, mediaRef: (i) => media[i]?.ref ?? '',
    mediaBytes: (i) => media[i]?.bytes.slice() ?? NOTHING,
  })
}

// ── Media in items of their own ──────────────────────────────────────────────────────────────────────────────────

export interface FeedBlobResult extends CoreResult {
  readonly count: number
  request(i: number): Uint8Array | undefined
  readonly refStr: string
  readonly start: number
  readonly size: number
  readonly secret: Uint8Array
}
export interface FeedBlobRef extends CoreResult {
  readonly start: number
  readonly count: number
  readonly size: number
}

/** Seals what is in `data`, chunk after chunk. */
export function sealBlob(secret: Uint8Array, blob_key: Uint8Array, data: Uint8Array): FeedBlobResult {
  exactly(blob_key, 32, 'media key')
  const first = owner.read(secret)
  const key = ed25519Public(first.signSeed)
  const requests: Uint8Array[] = []
  let state = first
  do {
    const at = requests.length * CHUNK_SIZE
    const next = append(state, key, sealAt(key, state.next, blob_key, data.subarray(at, at + CHUNK_SIZE)))
    requests.push(next.request)
    state = next.state
  } while (requests.length * CHUNK_SIZE < data.length)
  return result<FeedBlobResult>('FeedBlobResult', {
    count: requests.length, request: (i) => requests[i]?.slice(), refStr: `${first.next}:${requests.length}:${data.length}`,
    start: first.next, size: data.length, secret: owner.write(state),
  })
}

/** `now_ms` is of no use here: the post that follows says how far the channel goes. */
export function feed_blob_seal(secret: Uint8Array, blob_key: Uint8Array, data: Uint8Array, _now_ms?: number): FeedBlobResult {
  if (data.length > MEDIA_MAX) throw new RangeError('core: too much for a channel')
  return sealBlob(secret, blob_key, data)
}

export function feed_blob_ref_parse(r: string): FeedBlobRef {
  const [start, chunks, size] = (/^\d{1,16}:\d{1,2}:\d{1,7}$/.test(r) ? r.split(':') : []).map(Number)
  if (
    start === undefined || !Number.isSafeInteger(start + MAX_CHUNKS) || size! > MEDIA_MAX || !(chunks! <= MAX_CHUNKS)
    || chunks !== Math.max(1, Math.ceil(size! / CHUNK_SIZE))
  ) throw new Error('core: not the place of a medium')
  return result<FeedBlobRef>('FeedBlobRef', { start, count: chunks, size: size! })
}

/** Opens a chunk wherever it stands: the caller compares its index. */
export const feed_open_blob_chunk = (feed_sign_pub: Uint8Array, blob_key: Uint8Array, item: Uint8Array): Uint8Array =>
  openItem(feed_sign_pub, item, () => blob_key)

// ── The end of the row, and its readers ──────────────────────────────────────────────────────────────────────────

export const feed_owner_next_i = (secret: Uint8Array): number => owner.read(secret).next

/** Past what another copy of this owner has written. Never back. */
export function feed_owner_fast_forward(secret: Uint8Array, next_i: number, head: Uint8Array): Uint8Array {
  const state = owner.read(secret)
  exactly(head, 16, 'id of the newest item')
  return next_i > state.next ? owner.write({ ...state, next: next_i, head }) : secret.slice()
}

export const feed_beacon_secret = (): Uint8Array => randomBytes(32)
export const feed_epoch = (now_ms: number): number => feedEpoch(now_ms)
/** The same in every epoch: who reads for a week counts once, not seven times. */
export const feed_beacon_tok = (beacon_secret: Uint8Array, feed_id: Uint8Array, _epoch: number): Uint8Array =>
  sha256(LABELS.feedBeacon, exactly(beacon_secret, 32, 'beacon secret'), exactly(feed_id, 16, 'channel id')).slice(0, 16)

/** A later purge has a higher epoch; relays hold no item of the channel afterwards. */
export function feed_verify_end_ok(feed_sign_pub: Uint8Array, epoch: number, sig: Uint8Array): boolean {
  started()
  return Number.isSafeInteger(epoch) && epoch >= 0
    && ed25519Verify(feed_sign_pub, sig, signedPart({ kind: 'PurgeFeed', key: feed_sign_pub, epoch }))
}

export function req_purge_feed(secret: Uint8Array, epoch: number): Uint8Array {
  const { signSeed } = owner.read(secret)
  const key = ed25519Public(signSeed)
  const request: Omit<RequestOf<'PurgeFeed'>, 'signature'> = { kind: 'PurgeFeed', key, epoch }
  return encodeRequest({ ...request, signature: ed25519Sign(signSeed, key, signedPart(request)) })
}
