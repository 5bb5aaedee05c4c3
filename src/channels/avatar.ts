/** The picture of a channel is an item like a post, and the newest one counts. */
import { unhex } from '../base/bytes.ts'
import { markDirty, toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { now, since } from '../base/time.ts'
import { FeedPostBuilder } from '../core/index.ts'
import { canvasTampered } from '../media/index.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord, Hex } from '../state/types.ts'
import { deleteOnceSaved, loadFileBytes, storeFile } from '../store/index.ts'
import { save } from '../vault/index.ts'
import { bytesOf, flushChannelOutbox, OUTQ_INLINE_HARD, outqCommit, outqStage } from './outbox.ts'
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

type Republished = 'republished' | 'missing' | 'deferred' | 'ok'

/** The current picture at a new place. "missing": only the owner has it, and this device no longer does. */
const avRepublish = (c: ChannelRecord, avI: number): Promise<Republished> => chPubLock(c.id, async () => {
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

// ── Relays that lost it ──────────────────────────────────────────────────────────────────────────────────────────

/** Relays keep at least the newest 16384 items: a picture this far back is about to go. */
const AV_FLOOR_SLACK = 16_384 - 1024
const AV_REPUB_MIN_MS = 86_400_000

const isLow = (c: ChannelRecord): boolean => nextIndex(c) - (c.avatarIdx ?? -1) > AV_FLOOR_SLACK
const isOnItsWay = ({ outq }: ChannelRecord): boolean => !!outq?.some(({ k }) => k === 'a')
const mayRepublish = (c: ChannelRecord): boolean => since(c.avRepubAt ?? 0) >= AV_REPUB_MIN_MS

export interface AvatarCopy {
  i: number
  /** Relays get the very same item; absent where this device no longer has it, or it would not stay long. */
  request: Uint8Array | undefined
}

/** Nothing while there is no picture, or another one is on its way. */
export async function avatarCopy(c: ChannelRecord): Promise<AvatarCopy | undefined> {
  if (isOnItsWay(c)) return undefined
  const i = c.avatarIdx ?? -1
  if (c.archAv && c.archAv.i !== i) {
    if (c.archAv.fid) void deleteOnceSaved(c.archAv.fid, 'chan-out')
    delete c.archAv
  }
  if (i < 0) return undefined
  const bytes = c.archAv && !isLow(c) ? await bytesOf(c.archAv) : 'gone'
  return { i, request: typeof bytes !== 'string' && bytes.length <= OUTQ_INLINE_HARD ? bytes : undefined }
}

export type AvatarHealed = 'reseeded' | 'unknown' | Republished

/** After relays were asked: `lacked` and `given` are numbers of them. */
export async function healAvatar(
  c: ChannelRecord, { i, request }: AvatarCopy, { lacked, given, answered }: Record<'lacked' | 'given' | 'answered', number>, auto: boolean,
): Promise<AvatarHealed> {
  if (c.avatarIdx !== i) return 'ok'
  if (isLow(c) || (!request && lacked)) return auto && !mayRepublish(c) ? 'deferred' : avRepublish(c, i)
  if (given) return 'reseeded'
  return lacked ? 'deferred' : answered ? 'ok' : 'unknown'
}

export async function keepAvatarAfloat(c: ChannelRecord): Promise<void> {
  if (c.avatarIdx !== undefined && isLow(c) && !isOnItsWay(c) && mayRepublish(c)) await avRepublish(c, c.avatarIdx).catch(() => {})
}
