/** A post, from what the owner wrote to items that wait in the outbox. Nothing leaves here. */
import { enc, hex, unhex } from '../base/bytes.ts'
import { messageOf } from '../base/errors.ts'
import { markDirty, toast, uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { type PreparedFile } from '../chats/index.ts'
import { feed_blob_seal, feed_inline_max, feed_media_max, FeedPostBuilder, randomBytes } from '../core/index.ts'
import { anyReady } from '../net/index.ts'
import { state } from '../state/state.ts'
import type { ChannelOutboxEntry, ChannelPost, ChannelPostMedia, ChannelRecord, Hex } from '../state/types.ts'
import { blobFromStored, INLINE_IMG, storeFile } from '../store/index.ts'
import { refusal, save } from '../vault/index.ts'
import { MAX_MEDIA_PER_POST, MAX_POST_TEXT } from './limits.ts'
import { flushChannelOutbox, OUTQ_MAX, outqCommit, outqStage } from './outbox.ts'
import { chPubLock, ownerAllocFresh } from './owner.ts'
import { addPost } from './posts.ts'
import { blobRange } from './ranges.ts'

const NO_KEY: Hex = '00'.repeat(32)
/** Words and small pictures ride in one item. It stays small enough to be passed on to a person. */
const ITEM_ROOM = 38_000
const PER_MEDIUM = 600

/** Why nothing can be published now; the key of its words. */
export function ownerRefusal(c: ChannelRecord): string | undefined {
  const why = refusal('post')
  if (why) return why
  // A file is many items: it must not keep a warning from being written.
  const waiting = c.outq?.filter(({ k }) => k !== 'c').length ?? 0
  return waiting < OUTQ_MAX ? undefined : anyReady('anonCh') ? 'chan.queueLeaves' : 'chan.queueFull'
}

/** True once the post is saved and on its way. False: nothing will leave, and the person was told why. */
export const sendPost = (id: Hex, text: string, files: readonly PreparedFile[] = []): Promise<boolean> =>
  chPubLock(id, () => sendPostLocked(id, text, files))

async function sendPostLocked(id: Hex, typed: string, files: readonly PreparedFile[]): Promise<boolean> {
  const c = state.channels[id]
  const text = typed.trim()
  if (!c?.owned || c.purge || (!text && !files.length)) return false
  const refusal = ownerRefusal(c)
  if (refusal) return refuse(refusal)
  if (!(await ownerAllocFresh(c))) return refuse('ch.resyncFail')
  if (text.length > MAX_POST_TEXT) return refuse('chan.textTooLong')
  if (files.length > MAX_MEDIA_PER_POST) return refuse('chan.tooManyFiles')
  // Words alone may say something else than they do beside their picture.
  const large = files.find(({ bytes }) => bytes.size > feed_media_max())
  if (large) {
    toast(t('feed.mediaTooBig', { name: large.name }))
    return false
  }
  const shell = files.length ? showShell(c, text, files) : undefined
  try {
    await seal(c, text, files, shell)
  } catch (error) {
    console.warn('Zelna: a post was not made:', messageOf(error))
    return refuse('chan.postSendFail')
  } finally {
    if (shell) c.posts = c.posts.filter((post) => post !== shell)
    markDirty('chat', 'contacts')
  }
  void flushChannelOutbox(c).then((sent) => {
    // Where another pass is under way, it takes this post along.
    const isHeldUp = !anyReady('anonCh') || !!c.outq?.[0]?.tries
    if (!sent && c.outq?.length && isHeldUp) toast(t('chan.postSavedLocal'))
  })
  return true
}

function refuse(why: string): false {
  toast(t(why))
  return false
}

let shells = 0
/** Stands below all posts while the files are made ready. */
function showShell(c: ChannelRecord, text: string, files: readonly PreparedFile[]): ChannelPost {
  const media = files.map(({ name, mime, bytes }): ChannelPostMedia => ({ kind: 1, mime, name, size: bytes.size, key: NO_KEY, ref: '' }))
  const shell: ChannelPost = { i: Number.MAX_SAFE_INTEGER, ts: now(), text, media, pend: 1, shell: `s${shells++}` }
  c.posts.push(shell)
  markDirty('chat')
  return shell
}

/** Its items are kept, and the post waits for the relays. */
async function seal(c: ChannelRecord, text: string, files: readonly PreparedFile[], shell?: ChannelPost): Promise<void> {
  const builder = new FeedPostBuilder()
  if (text) builder.setText(text)
  const media: ChannelPostMedia[] = []
  let room = ITEM_ROOM - enc(text).length
  for (const file of files) {
    const medium = await addFile(c, builder, file, room)
    media.push(medium)
    room -= PER_MEDIUM + (medium.ref ? 0 : medium.size)
  }

  const made = builder.finish(unhex(c.secret!), now())
  const [i, request, secret] = [Number(made.index), made.request, made.secret]
  made.free()
  const entry = await outqStage(c, i, 'p', request)
  const post: ChannelPost = { i, ts: now(), text, media, pend: 1 }
  if (shell) c.posts = c.posts.filter((other) => other !== shell)
  addPost(c, post)
  passed(c, i, i + 1)
  // Whether or not the save has landed: the post waits in the record, and goes out once one does.
  await outqCommit(c, secret, [entry])
}

/** The next poll begins behind the own items, unless it has not come so far yet. */
export function passed(c: ChannelRecord, from: number, next: number): void {
  if (c.cursor >= from) c.cursor = Math.max(c.cursor, next)
  c.top = Math.max(c.top, next - 1)
}

async function addFile(c: ChannelRecord, builder: FeedPostBuilder, file: PreparedFile, room: number): Promise<ChannelPostMedia> {
  const { name, mime } = file
  const bytes = new Uint8Array(await file.bytes.arrayBuffer())
  const kind = INLINE_IMG.has(mime.toLowerCase()) ? 0 : 1
  const medium: ChannelPostMedia = { kind, mime, name, size: bytes.length, key: NO_KEY, ref: '', blobId: await storeFile(bytes) }
  if (kind === 0 && bytes.length <= Math.min(room, feed_inline_max())) {
    builder.addMedia(kind, mime, name, bytes.length, unhex(NO_KEY), '', bytes)
    return medium
  }
  const key = randomBytes(32)
  const sealed = feed_blob_seal(unhex(c.secret!), key, bytes, now())
  const { refStr, secret } = sealed
  const requests = Array.from({ length: sealed.count }, (_, at) => sealed.request(at)!)
  sealed.free()
  const { start, count } = blobRange(refStr)!
  const entries: ChannelOutboxEntry[] = []
  for (const [at, request] of requests.entries()) entries.push(await outqStage(c, start + at, 'c', request))
  // Their indices are spent from here on, also when the save did not land.
  if (!(await outqCommit(c, secret, entries))) throw new Error('the pieces of a file are not saved')
  passed(c, start, start + count)
  builder.addMedia(kind, mime, name, bytes.length, key, refStr, new Uint8Array(0))
  return { ...medium, key: hex(key), ref: refStr }
}

/** The same words and files once more, at new places. What this device no longer has is not left out without a question. */
export async function repostChannelPost(c: ChannelRecord, post: ChannelPost): Promise<void> {
  const files = await Promise.all(post.media.map(async ({ blobId, name, mime }): Promise<PreparedFile | undefined> => {
    const bytes = blobId ? await blobFromStored(blobId, 0, mime) : null
    return bytes ? { bytes, name, mime } : undefined
  }))
  const here = files.filter((file) => file !== undefined)
  if (here.length < files.length) {
    if (!post.text && !here.length) return toast(t('chan.repostGone'))
    if (!(await uiConfirm(t('chan.repostWithout', { n: files.length - here.length }), { ok: t('chan.repost') }))) return
  }
  if (!(await sendPost(c.id, post.text, here))) return
  c.posts = c.posts.filter((other) => other !== post)
  save('chan-post')
  markDirty('chat', 'contacts')
}
