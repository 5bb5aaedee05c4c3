/**
 * One post, passed on to a person: the very item that the owner signed, and the key that opens this one and no other. So nobody
 * can put words into a channel's mouth. The whole channel's address goes with it, and is used only when its reader asks for that.
 */
import { dec, enc, gConcat, hex, u16be, unhex } from '../base/bytes.ts'
import { markDirty, toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { feed_card, feed_card_decode, feed_item_key, feed_item_open_key, feed_post_decode, type FeedPostView } from '../core/index.ts'
import {
  CHANNEL, established, expiryFor, followClearing, FWD_VER, incoming, midDup, newMid, nextCounter, secsForTtl, sendFrame, stampLifetime, wirePlain,
  withSendLock,
} from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord, Hex, MediaRef, Message, PeerKey } from '../state/types.ts'
import { addMessage, canon, setApart } from '../store/index.ts'
import { amSecondary, refusal, save } from '../vault/index.ts'
import { mediaOf } from './ingest.ts'
import { MAX_POST_TEXT } from './limits.ts'
import { fetchItem } from './pages.ts'

const CARD_MAX = 4096
/** One piece of a file: sealed, it still fits into what relays take as one envelope. */
const FWD_MAX = 40_960
const KEY_BYTES = 32
const ID_BYTES = 8
const NAME_CHARS = 120

export interface Forward {
  card: string
  key: Uint8Array
  item: Uint8Array
  /** The same when it goes once more after a lost session. Older apps name none, and pass over it. */
  id?: Hex
  /** Code of the chat's timer at its sender; as above. */
  timer?: number
}

export const writeForward = ({ card, key, item, id = '', timer = 0 }: Forward): Uint8Array => {
  const address = enc(card)
  const more = id ? [unhex(id), Uint8Array.of(timer)] : []
  return gConcat(Uint8Array.of(CHANNEL, FWD_VER), u16be(address.length), address, key, u16be(item.length), item, ...more)
}

/** Undefined for another version, and for whatever ends inside a field. */
export function readForward(data: Uint8Array): Forward | undefined {
  if (data[0] !== CHANNEL || data[1] !== FWD_VER) return undefined
  let at = 2
  const take = (length: number): Uint8Array | undefined => {
    at += length
    return length && at <= data.length ? data.subarray(at - length, at) : undefined
  }
  const sized = (most: number): Uint8Array | undefined => {
    const length = take(2)
    const bytes = length && take(length[0]! * 256 + length[1]!)
    return bytes && bytes.length <= most ? bytes : undefined
  }
  const card = sized(CARD_MAX)
  const key = card && take(KEY_BYTES)
  const item = key && sized(0xffff)
  const id = item && take(ID_BYTES)
  const timer = id && take(1)
  return item && { card: dec(card), key, item, ...(id && { id: hex(id) }), ...(timer && { timer: timer[0]! }) }
}

/** True once it is sealed and on its way. False: the person was told why not. */
export async function forwardChannelPost(id: Hex, i: number, peer: PeerKey): Promise<boolean> {
  const c = state.channels[id]
  const why = refusal('post')
  if (why) return refuse(why)
  if (!c?.seed || !mayTake(peer)) return refuse('fwd.needSession')
  const item = await fetchItem(c, i)
  if (!item) return refuse('fwd.postUnavail')
  const card = wholeCard(c)
  if (!card) return refuse('fwd.prepFail')
  if (item.length > FWD_MAX) return refuse('fwd.tooBig')
  const timer = state.contacts[peer]?.disappearTtl ?? 0
  const frame = writeForward({ card, key: feed_item_key(unhex(c.seed), i), item, id: newMid(), timer })
  const kept = await setApart(frame)
  const fwd: Message['fwd'] = { feedId: c.id, name: nameOf(c.name), card, sub: true, signPub: c.pub, mine: true }
  const isSealed = await withSendLock(peer, async () => {
    const counter = nextCounter(peer)
    // Before the frame is sealed: the save that lets it leave holds both.
    const m = addMessage(peer, 'me', c.posts.find((post) => post.i === i)?.text ?? '', expiryFor(timer))
    if (m) Object.assign(m, { fwd, ...(timer && { ttlMs: secsForTtl(timer) }) })
    if (followClearing(peer, kept)) return true
    // Without room for the save the frame is sealed all the same, and leaves once there is some.
    return (await sendFrame(peer, wirePlain(frame), { bell: true, cf: kept })) || nextCounter(peer) > counter
  }).catch(() => false)
  if (!isSealed) {
    const person = state.contacts[peer]
    if (person) person.messages = person.messages.filter((m) => m.fwd !== fwd)
    return refuse('fwd.noSession')
  }
  save('forward')
  markDirty('chat', 'contacts')
  return true
}

function refuse(why: string): false {
  toast(t(why))
  return false
}

function mayTake(peer: PeerKey): boolean {
  const person = state.contacts[peer]
  return !!person?.dh && !person.blocked && !person.unknown && established(peer) && !state.migrated
}

const nameOf = (name: string): string => (name || t('chan.title')).slice(0, NAME_CHARS)

/** A locator would name a channel that its reader cannot open. */
function wholeCard({ card, secret }: ChannelRecord): string | undefined {
  const address = canon(card) || (secret ? feed_card(unhex(secret)) : '')
  const read = feed_card_decode(address)
  const isWhole = read.ok && read.subscribeCapable && enc(address).length <= CARD_MAX
  read.free()
  return isWhole ? address : undefined
}

/** Somebody passed on a post. Only what the channel's owner signed is shown; nothing is asked of any relay. */
export async function handleChannelForward(peer: PeerKey, data: Uint8Array): Promise<void> {
  try {
    const forward = readForward(data)
    if (forward) await take(peer, forward)
  } catch {
    // Forged, or another channel's: nothing of it is shown.
  }
}

async function take(peer: PeerKey, { card, key, item, id, timer = 0 }: Forward): Promise<void> {
  const isWelcome = (): boolean => !!state.contacts[peer] && !state.contacts[peer].blocked
  if (!isWelcome()) return
  const from = feed_card_decode(card)
  const { ok, feedId, feedSignPub, subscribeCapable: sub, name } = from
  const address = from.canon || card
  from.free()
  if (!ok) return
  const post = feed_post_decode(feed_item_open_key(feedSignPub, key, item))
  const text = post.text.slice(0, MAX_POST_TEXT)
  const media = await picturesOf(post)
  if (!isWelcome() || !(text || media.length) || (id && midDup(peer, id))) return
  const m = addMessage(peer, 'them', text)
  if (!m) return
  const more: Partial<Message> = { fwd: { feedId: hex(feedId), name: nameOf(name), card: address, sub, signPub: hex(feedSignPub), ...(lacks(media) && { late: [hex(item), hex(key)] }) }, media }
  Object.assign(m, more)
  stampLifetime(peer, m, secsForTtl(timer))
  save('forward')
  incoming(peer)
  markDirty('chat', 'contacts')
}

async function picturesOf(post: FeedPostView): Promise<MediaRef[]> {
  const media = await mediaOf(post)
  post.free()
  return media.map(({ kind, mime, name, size, ref, blobId }) => ({ kind, mime, name, size, ...(ref ? { chunked: true } : { blobId }) }))
}

const lacks = (media: readonly MediaRef[]): boolean => media.some(({ chunked, blobId }) => !chunked && !blobId)

const trying = new WeakSet<Message>()
/** This device had no room for its pictures when it came. Whoever shows it asks again. */
export async function takeLatePictures(m: Message): Promise<void> {
  const { fwd } = m
  if (!fwd?.late || trying.has(m) || amSecondary()) return
  trying.add(m)
  try {
    const [item, key] = fwd.late.map(unhex) as [Uint8Array, Uint8Array]
    const media = await picturesOf(feed_post_decode(feed_item_open_key(unhex(fwd.signPub!), key, item)))
    if (lacks(media)) return
    m.media = media
    delete fwd.late
    save('forward')
    markDirty('chat')
  } finally {
    trying.delete(m)
  }
}
