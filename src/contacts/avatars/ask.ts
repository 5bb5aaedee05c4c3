/**
 * Getting the picture of somebody who has a new one: asked for after a while, at most a few times, and let in only then. What
 * breaks a rule is dropped without a word.
 */
import { HOUR_MS, MINUTE_MS, now, span } from '../../base/time.ts'
import { hex } from '../../base/bytes.ts'
import { avCheckImage } from '../../media/index.ts'
import { sendFrame, withSendLock } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, Hex, PeerKey } from '../../state/types.ts'
import { may, save } from '../../vault/index.ts'
import { AV_CHUNKS, requestFrame, unpackPicture, type AvatarFrame } from './frames.ts'
import { AV_RX_TTL, avDelay, avReqForget, avReqLive, avStats, exchange, type Asking } from './memory.ts'
import { AV_ZERO_HEX, avPeerOk } from './rules.ts'
import { avDropBlob, avDropPeer, avRepaint, avStore } from './stored.ts'
import { avWire } from './wire.ts'

/** Between two requests to one contact, whatever the version; also the time in which one more picture may be stored. */
const AV_REQ_GAP = 10 * MINUTE_MS
const AV_REQ_TRIES = 3
/** After that long an exhausted budget begins anew. */
const TRIES_LAST = 6 * HOUR_MS
/** Pictures of one contact that are stored in a row. */
const AV_STORE_CAP = 4

/** A presence named a version. */
export function avOnTag(key: PeerKey, bytes: Uint8Array): void {
  const c = state.contacts[key]
  if (!c || c.saved) return
  const tag = hex(bytes)
  if (tag === AV_ZERO_HEX) {
    exchange._avAdv.delete(key)
    avReqForget(key)
    exchange._avRx.delete(key)
    if (c.avBlob || c.avTag) avDropPeer(key)
    return
  }
  exchange._avAdv.set(key, tag)
  if (c.avBlob && c.avTag === tag) return
  // Nobody looks at it: the old one goes, and the new one is asked for when it is shown again.
  if (c.avHide && c.avBlob) avDropPeer(key)
  else avMaybeReq(key)
}

/** The contact whose picture may be asked for now, and the version they name. */
function wanted(key: PeerKey): [Contact, Hex] | undefined {
  const c = state.contacts[key]
  const tag = exchange._avAdv.get(key)
  if (!tag || !avPeerOk(c) || (c.avBlob && c.avTag === tag)) return undefined
  return state.selfStatus === 'invisible' || !may('represent') ? undefined : [c, tag]
}

function askingFor(key: PeerKey, tag: Hex): Asking {
  let asking = exchange._avReq.get(key)
  if (asking?.tag !== tag) {
    avReqForget(key)
    asking = { tag, tries: 0, at: 0 }
    exchange._avReq.set(key, asking)
  }
  return asking
}

/** Plans a request, if there is something to ask for. */
export function avMaybeReq(key: PeerKey): void {
  const [, tag] = wanted(key) ?? []
  if (!tag || exchange._avReq.get(key)?.timer !== undefined) return
  const asking = askingFor(key, tag)
  const t = now()
  if (asking.tries >= AV_REQ_TRIES && t - asking.at > span(TRIES_LAST)) asking.tries = 0
  if (asking.tries >= AV_REQ_TRIES) return
  // The clock was set back.
  asking.at = Math.min(asking.at, t)
  const last = Math.min(exchange._avLastReq.get(key) ?? 0, t)
  if (last) exchange._avLastReq.set(key, last)
  arm(key, asking, Math.max(0, Math.max(asking.at, last) + span(AV_REQ_GAP) - t) + avDelay(3000, 30_000))
}

function arm(key: PeerKey, asking: Asking, waitMs: number): void {
  asking.timer = setTimeout(() => {
    asking.timer = undefined
    void avSendReq(key).catch(() => {}) // It was counted; the next presence leads to another one.
  }, waitMs)
}

async function avSendReq(key: PeerKey): Promise<void> {
  const [c, tag] = wanted(key) ?? []
  if (!c || !tag || !state.sessions[key] || !c.dh) return
  const asking = askingFor(key, tag)
  if (asking.tries >= AV_REQ_TRIES) return
  // Nobody shall send what could not be stored.
  if (!mayStore(key)) return arm(key, asking, span(AV_REQ_GAP))
  const t = now()
  if (t - Math.max(asking.at, exchange._avLastReq.get(key) ?? 0) < span(AV_REQ_GAP)) return avMaybeReq(key)
  asking.tries++
  asking.at = t
  exchange._avLastReq.set(key, t)
  if (!(await withSendLock(key, () => sendFrame(key, avWire(key, requestFrame(tag)))))) return
  avStats.req++
  save('avatar')
}

/** One piece. Until all are there, nothing is stored. */
export function avOnSet(key: PeerKey, { tag, index, count, bytes }: AvatarFrame & { kind: 'chunk' }): void {
  const c = state.contacts[key]
  const isSound = count === AV_CHUNKS && index < AV_CHUNKS && tag !== AV_ZERO_HEX
  if (!isSound || !isAwaited(key, tag) || (c?.avBlob && c.avTag === tag)) return drop()
  let arriving = exchange._avRx.get(key)
  if (arriving?.tag !== tag || now() - arriving.at > AV_RX_TTL) {
    arriving = { tag, parts: Array.from({ length: AV_CHUNKS }), got: 0, at: now() }
    exchange._avRx.set(key, arriving)
  }
  if (arriving.parts[index]) return
  arriving.parts[index] = bytes
  if (++arriving.got < AV_CHUNKS) return
  exchange._avRx.delete(key)
  if (!mayStore(key)) return drop()
  // Apart from the inbox: a store that hangs must hold up no text.
  void avCommit(key, tag, arriving.parts as Uint8Array[]).catch(() => {})
}

export function drop(): void {
  avStats.rxDrop++
}

/** The version was asked for lately, or is the one that the contact names now. */
const isAwaited = (key: PeerKey, tag: Hex): boolean => avPeerOk(state.contacts[key]) && state.selfStatus !== 'invisible'
  && (exchange._avAdv.get(key) === tag || avReqLive(exchange._avReq.get(key), tag))

async function avCommit(key: PeerKey, tag: Hex, parts: readonly Uint8Array[]): Promise<void> {
  const picture = unpackPicture(parts)
  const mime = picture && (await avCheckImage(picture))
  if (!mime) return drop()
  if (!isAwaited(key, tag)) return
  const id = await avStore(picture)
  if (!id) return
  if (!isAwaited(key, tag)) return avDropBlob(id)
  bucketOf(key).tokens--
  const c = state.contacts[key]!
  const former = c.avBlob
  Object.assign(c, { avBlob: id, avTag: tag, avMime: mime })
  avReqForget(key)
  if (former) avDropBlob(former)
  avStats.rxDone++
  save('avatar')
  avRepaint(key)
}

/** Whoever changes their picture all the time fills no disk: a few at once, then one every ten minutes. */
const mayStore = (key: PeerKey): boolean => bucketOf(key).tokens >= 1

function bucketOf(key: PeerKey): { tokens: number; at: number } {
  const t = now()
  const { tokens, at } = exchange._avBucket.get(key) ?? { tokens: AV_STORE_CAP, at: t }
  const bucket = { tokens: Math.min(AV_STORE_CAP, tokens + Math.max(0, t - at) / span(AV_REQ_GAP)), at: t }
  exchange._avBucket.set(key, bucket)
  return bucket
}
