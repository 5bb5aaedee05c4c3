/** The picture of a channel is an item like a post, and the newest one counts. */
import { unhex } from '../base/bytes.ts'
import { markDirty, toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { FeedPostBuilder } from '../core/index.ts'
import { canvasTampered } from '../media/index.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord, Hex } from '../state/types.ts'
import { loadFileBytes, storeFile } from '../store/index.ts'
import { save } from '../vault/index.ts'
import { flushChannelOutbox, outqCommit, outqStage } from './outbox.ts'
import { _chOwnerSynced, chPubLock, nextIndex, ownerAllocFresh } from './owner.ts'
import { avBytesOk, channelPicture, type Picture } from './pictures.ts'
import { ownerRefusal, passed } from './publish.ts'

const AVATAR = 2

export const setChannelAvatar = (id: Hex, file: Blob): Promise<void> => chPubLock(id, () => setChannelAvatarLocked(id, file))

async function setChannelAvatarLocked(id: Hex, file: Blob): Promise<void> {
  const c = state.channels[id]
  if (!c?.owned || c.purge) return
  const refusal = ownerRefusal(c)
  if (refusal) return toast(t(refusal))
  if (!(await ownerAllocFresh(c))) return toast(t('ch.resyncFail'))
  const picture = await channelPicture(file)
  if (!picture) return toast(t(canvasTampered() ? 'img.rfp' : 'img.procFail'))
  try {
    if (!(await publishAvatarBytes(c, picture))) return
  } catch {
    return toast(t('img.avatarFail'))
  }
  void flushChannelOutbox(c).then((sent) => {
    if (!sent && c.outq?.length) toast(t('chan.avatarQueued'))
  })
}

/** Under the channel's lock. `again`: the stored copy of a picture that relays have lost. */
async function publishAvatarBytes(c: ChannelRecord, { bytes, mime }: Picture, again?: string): Promise<boolean> {
  const builder = new FeedPostBuilder()
  builder.addMedia(AVATAR, mime, 'avatar', bytes.length, new Uint8Array(32), '', bytes)
  const made = builder.finish(unhex(c.secret!), now())
  const [i, request, secret] = [Number(made.index), made.request, made.secret]
  made.free()
  // It would lose to the current one at every reader.
  if (i <= (c.avatarIdx ?? -1)) throw new Error('avatar: stale index')
  const entry = await outqStage(c, i, 'a', request)
  if (again) entry.rp = 1
  const avatarBlobId = again ?? (await storeFile(bytes))
  // Nothing is awaited between these and the save: picture and item appear together.
  Object.assign(c, { avatarBlobId, avatarMime: mime, avatarIdx: i })
  passed(c, i, i + 1)
  const saved = await outqCommit(c, secret, [entry])
  markDirty('chat', 'contacts')
  return saved
}

export type Republished = 'republished' | 'missing' | 'deferred' | 'ok'

/** The current picture at a new place. "missing": only the owner has it, and this device no longer does. */
export const avRepublish = (c: ChannelRecord, avI: number): Promise<Republished> => chPubLock(c.id, async () => {
  if (!c.owned || state.channels[c.id] !== c || ownerRefusal(c)) return 'deferred'
  if (c.avatarIdx !== avI) return 'ok'
  if (c.outq?.some(({ k }) => k === 'a')) return 'deferred'
  // Another copy of this owner may have set another one: what it wrote is read first.
  if (!(await ownerAllocFresh(c)) || !_chOwnerSynced.has(c.id) || c.cursor < nextIndex(c)) return 'deferred'
  if (c.avatarIdx !== avI) return 'ok'
  c.avRepubAt = now()
  save('chan-avatar')
  const bytes = c.avatarBlobId ? await loadFileBytes(c.avatarBlobId) : null
  const mime = c.avatarMime ?? 'image/webp'
  if (!bytes || !avBytesOk(bytes, mime)) return 'missing'
  const done = await publishAvatarBytes(c, { bytes, mime }, c.avatarBlobId!).catch(() => false)
  if (!done) return 'deferred'
  void flushChannelOutbox(c)
  return 'republished'
})

