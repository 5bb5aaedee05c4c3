/** What channels show to whoever drives the client, and what a script does in them. */
import { b64dec } from '../base/base64.ts'
import { hex, unhex } from '../base/bytes.ts'
import { openConversation } from '../chats/index.ts'
import { feed_owner_next_i } from '../core/index.ts'
import { make } from '../kit/index.view.ts'
import { anyReady } from '../net/index.ts'
import { channelKey } from '../state/keys.ts'
import { state } from '../state/state.ts'
import type { ChannelPost, ChannelRecord, Hex, Message } from '../state/types.ts'
import { idbDelFile, idbGetFile, keyOrNamed, linkAddr } from '../store/index.ts'
import { saveNow } from '../vault/index.ts'
import { setChannelAvatar } from './avatar.ts'
import { createChannel, subscribeCard } from './begin.ts'
import { forwardChannelPost } from './forward.ts'
import { healChannelOnRelays } from './heal.ts'
import { epoch, strikeOf } from './media.ts'
import { memoryOf } from './memory.ts'
import { flushChannelOutbox } from './outbox.ts'
import { _chOwnerSynced } from './owner.ts'
import { pollChannels, pollOneChannel } from './poll.ts'
import { sendPost } from './publish.ts'
import { myChannels } from './shown.ts'
import { channelView } from './view.ts'

/**
 * Only own keys count, so an id such as "constructor" gives undefined and not something inherited
 * from the object's prototype.
 */
const held = (id: Hex): ChannelRecord | undefined => (Object.hasOwn(state.channels, id) ? state.channels[id] : undefined)
/** Those being made ready have no place in the row yet. */
const postsOf = (id: Hex): ChannelPost[] => held(id)?.posts.filter(({ shell }) => !shell) ?? []

/**
 * Runs a change on a held channel and saves afterwards. The change is awaited first, so the save
 * also covers what an async one does last; if it throws, no save follows. What it returns is
 * ignored: false means only that no such channel is held.
 */
async function changed(id: Hex, change: (c: ChannelRecord) => unknown): Promise<boolean> {
  const c = held(id)
  if (!c) return false
  await change(c)
  saveNow('debug')
  return true
}

export const open = {
  // A function, because the imported binding is read anew at each call; a plain property would
  // keep the number from when this module loaded.
  chEpoch: () => epoch,
}

export const driven = {
  // Following, posting and reading
  chSubscribe(card: string): Hex | undefined {
    const done = subscribeCard(card)
    return 'id' in done ? done.id : undefined
  },
  chPost: (id: Hex, text: string) => sendPost(id, text),
  mkChannelPost(name: string, text: string): Hex | null {
    const id = createChannel(name)
    if (!id) return null
    openConversation(channelKey(id))
    // Not awaited: the id comes back while the post may still be under way, so a script has to
    // watch chPostState for its fate. mkChannelImgPost does wait.
    void sendPost(id, text)
    return id
  },
  async mkChannelImgPost(name: string): Promise<Hex | null> {
    const id = createChannel(name)
    if (!id) return null
    openConversation(channelKey(id))
    const canvas = Object.assign(make('canvas'), { width: 8, height: 8 })
    const pen = canvas.getContext('2d')!
    pen.fillStyle = '#c33'
    pen.fillRect(0, 0, 8, 8)
    const bytes = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'))
    // toBlob hands over null when it can't encode the canvas; the post then goes out with its
    // words alone.
    await sendPost(id, 'с картинкой', bytes ? [{ bytes, name: 'p.png', mime: 'image/png' }] : [])
    return id
  },
  async setAvatarBytes(id: Hex, base64: string) {
    await setChannelAvatar(id, new Blob([b64dec(base64) as BlobPart], { type: 'image/png' }))
    const c = held(id)
    return { avatar: !!c?.avatarBlobId, mime: c?.avatarMime }
  },
  chanCards: () => myChannels().map(({ id, card, owned, posts }) => ({ id, card, owned, posts: posts.length })),
  curChannel: () => channelView.curChannel,
  chPostTexts: (id: Hex) => postsOf(id).map(({ i, text }) => ({ i, text })),
  chPostState: (id: Hex) =>
    postsOf(id).map(({ i, pend, lost, stuck, mediaGone }) => ({ i, pend: !!pend, lost: !!lost, stuck: !!stuck, mediaGone: !!mediaGone })),
  chBlobFail(id: Hex, i: number) {
    // Looks at the first medium only. Null stands for an unknown channel, a missing post, a post
    // without media and a medium without a strike alike.
    const medium = postsOf(id).find((post) => post.i === i)?.media[0]
    return (medium && strikeOf(held(id)!, medium)) ?? null
  },
  async chanPoll() {
    const channels = myChannels()
    // While a round is already marked as running, each channel is polled directly, so that the
    // figures below are read after polls that this call itself has waited for.
    if (channelView.pollingChannels) await Promise.all(channels.map(pollOneChannel))
    else await pollChannels()
    return {
      ready: anyReady('anonCh'),
      chans: channels.map(({ id, owned, seed, posts, cursor, suspect }) =>
        ({ id: id.slice(0, 8), owned, seed: !!seed, posts: posts.length, cursor, suspect: !!suspect })),
    }
  },
  fwdPostTo(id: Hex, i: number, person: string) {
    const key = keyOrNamed(person)
    // An unknown person gives a promise of false, so the caller can await either way.
    return key ? forwardChannelPost(id, i, key) : Promise.resolve(false)
  },

  lastFwd() {
    const all = Object.values(state.contacts).flatMap(({ messages }) => messages).filter(({ fwd }) => fwd)
    // Sent and received messages of all contacts compete. On equal times the later one in the list
    // wins: with times 5, 9, 9 the second 9 is kept.
    const newest = all.reduce<Message | undefined>((last, m) => (last && last.ts > m.ts ? last : m), undefined)
    if (!newest) return null
    const { who, fwd, text, media, ts } = newest
    const { name, feedId, sub, card = '' } = fwd!
    return { who, name, feedId, text, sub: !!sub, cardKind: linkAddr(card)?.kind ?? '', card, media: media?.length ?? 0, ts }
  },

  // The owner's state
  chOwnerState(id: Hex) {
    const c = held(id)
    return c ? { nextI: feed_owner_next_i(unhex(c.secret ?? '')) } : null
  },
  // Puts another secret in place and takes the id out of the synced set in the same step. With the
  // secret alone changed, the channel would still be listed there as synced.
  chRollback: (id: Hex, secret: Hex) => changed(id, (c) => {
    c.secret = secret
    _chOwnerSynced.delete(id)
  }),
  chOutq: (id: Hex) => held(id)?.outq?.map(({ k, i, fid = null, tries }) => ({ k, i, fid, tries })) ?? [],
  async chFlush(id: Hex) {
    const c = held(id)
    return !!c && flushChannelOutbox(c)
  },
  chHeads(id: Hex) {
    const heads = held(id) && memoryOf({ id }).heads
    // An empty map gives null, as an unknown channel does. The map becomes a plain object because
    // a Map turns into {} in JSON.
    return heads?.size ? Object.fromEntries(heads) : null
  },
  chHealAtReset(id: Hex): boolean {
    if (!held(id)) return false
    // This goes past changed(), so no save is asked for here.
    memoryOf({ id }).givenAt.clear()
    return true
  },
  async chHeal(id: Hex, auto = false) {
    const c = held(id)
    return c ? healChannelOnRelays(c, { auto }) : null
  },
  chArch: (id: Hex) => held(id)?.arch?.map(({ i }) => i) ?? [],

  // Its picture
  chAvState(id: Hex) {
    const c = held(id)
    // The ?? keeps an avatar index of 0 as 0; only a missing one becomes null.
    return c ? { idx: c.avatarIdx ?? null, blob: c.avatarBlobId ?? null, mime: c.avatarMime ?? null, repubAt: c.avRepubAt ?? 0 } : null
  },
  chArchAv(id: Hex) {
    const copy = held(id)?.archAv
    return copy ? { i: copy.i, fid: !!copy.fid, req: !!copy.req } : null
  },
  // Gives the stored bytes as they lie in the file store, with no opening of the seal here. Null
  // means no channel, no archived copy, or a copy whose file is gone.
  async chAvRawBlob(id: Hex): Promise<Hex | null> {
    const { fid } = held(id)?.archAv ?? {}
    const sealed = fid && (await idbGetFile(fid))
    return sealed ? hex(sealed) : null
  },
  chDropArchAv: (id: Hex) => changed(id, async (c) => {
    // The file goes first and is waited for: if deleting fails, the record still names the file
    // and can be tried again.
    if (c.archAv?.fid) await idbDelFile(c.archAv.fid)
    delete c.archAv
  }),
  // Deletes the file but leaves avatarBlobId in the record, so chAvState goes on naming a picture
  // whose bytes are no longer there.
  chDropAvBlob: (id: Hex) => changed(id, (c) => c.avatarBlobId && idbDelFile(c.avatarBlobId)),
  async chAvRepubAge(id: Hex, ms: number): Promise<number> {
    // Moves the time of the last republishing back, which makes it look older, and stops at 0:
    // 10000 less 4000 gives 6000, while 3000 less 4000 gives 0.
    await changed(id, (c) => (c.avRepubAt = Math.max(0, (c.avRepubAt ?? 0) - ms)))
    return held(id)?.avRepubAt ?? 0
  },
}
