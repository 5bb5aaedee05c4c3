/** The own picture, and who gets to see it. */
import { toast, uiConfirm } from '../../base/screens.ts'
import { intlLang, t } from '../../base/text.ts'
import { now } from '../../base/time.ts'
import { AV_MAX, AV_MIMES, avCheckImage, avSniff, isMetadataFree, stripImageMeta } from '../../media/index.ts'
import { broadcastPresence, sendPresence } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { nameOf } from '../../store/index.ts'
import { mayChange, save } from '../../vault/index.ts'
import { changeable } from '../flags.ts'
import { avMaybeReq } from './ask.ts'
import { avReqForget, avServedForget, exchange, forgetAnswers } from './memory.ts'
import { isAcquainted, isShown, newTag } from './rules.ts'
import { avDropBlob, avRepaint, avStore } from './stored.ts'

/** Everybody hears now which version is theirs to ask for, or that there is none. */
const avBroadcast = (): void => void broadcastPresence(true)

// ── The picture ──────────────────────────────────────────────────────────────────────────────────────────────────

/** "first": nobody is told of it before the person has seen who will get it. */
export async function avSetMyBytes(bytes: Uint8Array): Promise<'first' | 'ok' | undefined> {
  if (!mayChange('represent')) return undefined
  const mime = await avCheckImage(bytes)
  if (!mime) return refuse('img.procFail')
  const id = await avStore(bytes)
  if (!id) return refuse('img.avatarFail')
  const former = state.myAvatar
  state.myAvatar = { id, tag: newTag(), mime, at: now(), ...(former ? {} : { review: true }) }
  state._avHere = true
  forgetAnswers()
  if (former) avDropBlob(former.id)
  save('avatar')
  avRepaint(null)
  toast(t('av.updated'))
  if (former) avBroadcast()
  return former ? 'ok' : 'first'
}

function refuse(text: string): undefined {
  toast(t(text))
  return undefined
}

/** For browsers that spoil whatever is drawn: the file as it is, if nothing hides in it and it is small enough. */
export async function avRawPassthrough(file: Blob): Promise<Uint8Array | undefined> {
  if (!(AV_MIMES as readonly string[]).includes(file.type.toLowerCase()) || file.size > 2 * AV_MAX) return undefined
  try {
    const bytes = stripImageMeta(new Uint8Array(await file.arrayBuffer()))
    return isMetadataFree(bytes) && avSniff(bytes) ? bytes : undefined
  } catch {
    return undefined
  }
}

/** The person has seen who gets their first picture. */
export function avReviewDone(): void {
  if (!state.myAvatar?.review || !mayChange('represent')) return
  delete state.myAvatar.review
  save('avatar')
  avRepaint(null)
  avBroadcast()
}

export async function removeMyAvatar(): Promise<void> {
  if (!mayChange('represent') || !state.myAvatar) return
  const later = state.selfStatus === 'invisible' ? ` ${t('av.keptWhileInvisible')}` : ''
  if (await uiConfirm(t('av.removeConfirm') + later, { danger: true, ok: t('common.delete') })) dropMyAvatar()
}

export function dropMyAvatar(): void {
  const mine = state.myAvatar
  if (!mine || !mayChange('represent')) return
  Object.assign(state, { myAvatar: null, _avHere: null })
  forgetAnswers()
  avDropBlob(mine.id)
  save('avatar')
  avRepaint(null)
  toast(t('av.removed'))
  avBroadcast()
}

// ── Who sees it ──────────────────────────────────────────────────────────────────────────────────────────────────

export function avSetPolicy(value: string): void {
  if (mayChange('represent')) {
    state.avPolicy = value === 'nobody' ? 'nobody' : 'contacts'
    if (state.avPolicy === 'contacts') exchange._avServed.clear()
    save('avatar')
    avBroadcast()
  }
  avRepaint(null)
}

/** Showing one's own picture to somebody also means taking theirs. */
export function avSetShare(key: PeerKey, on: boolean): void {
  const c = changeable(key)
  if (!isAcquainted(c)) return
  if (on) {
    Object.assign(c, { avOk: true, avMute: false })
    askAnew(key)
    avServedForget(key)
  } else {
    c.avMute = true
  }
  save('avatar')
  void sendPresence(key)
  avRepaint(key)
  if (on) avMaybeReq(key)
}

/** The other one's picture is kept, and shows no longer. */
export function avSetHide(key: PeerKey, on: boolean): void {
  const c = changeable(key)
  if (!c || c.saved) return
  c.avHide = on
  if (on) {
    avReqForget(key)
    exchange._avRx.delete(key)
  } else {
    askAnew(key)
  }
  save('avatar')
  avRepaint(key)
  if (!on) avMaybeReq(key)
}

function askAnew(key: PeerKey): void {
  avReqForget(key)
  exchange._avLastReq.delete(key)
}

/** Whom the person can show their picture to, by name. Somebody known from a group alone only once they were accepted. */
export function avCandidates(): [PeerKey, Contact][] {
  const names = new Intl.Collator(intlLang())
  return Object.entries(state.contacts)
    .filter(([, c]) => isAcquainted(c) && (!c.groupOnly || c.avOk))
    .map(([key, c]) => [nameOf(c), key, c] as const)
    .sort(([a], [b]) => names.compare(a, b))
    .map(([, key, c]) => [key, c])
}

const avAudienceCount = (): number =>
  state.avPolicy === 'nobody' ? 0 : avCandidates().filter(([, c]) => isShown(c)).length

export const avAudSummary = (): string => t('av.audience', { n: avAudienceCount() })
