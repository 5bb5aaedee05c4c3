/** What the exchange of pictures shows to whoever drives the client, and what a script does with it. */
import { b64dec } from '../../base/base64.ts'
import { hex, unhex } from '../../base/bytes.ts'
import { avCheckImage, avSniff } from '../../media/index.ts'
import { broadcastPresence, presenceFrame, sendFrame, sendPresence, withSendLock } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { fileNames, loadFileBytes, nameOf } from '../../store/index.ts'
import { saveSoft } from '../../vault/index.ts'
import { avStats, exchange } from './memory.ts'
import { avReviewDone, avSetHide, avSetMyBytes, avSetPolicy, avSetShare, dropMyAvatar } from './own.ts'
import { avWire } from './wire.ts'

export const pictures = {
  // A snapshot for a script: the counters are copied, so an earlier result doesn't change with
  // later traffic, and a contact's absent fields come as null. Saved contacts are left out.
  avState() {
    const { myAvatar: mine, _avHere: here, avPolicy: policy, avMig: mig, contacts } = state
    return {
      my: mine && { tag: mine.tag, mime: mine.mime, id: mine.id }, here, policy, mig, stats: { ...avStats }, q: exchange._avSendQ.length,
      peers: Object.fromEntries(Object.entries(contacts).filter(([, c]) => !c.saved).map(([key, c]) => [key, {
        name: nameOf(c), ok: !!c.avOk, mute: !!c.avMute, hide: !!c.avHide, tag: c.avTag ?? null, blob: c.avBlob ?? null, mime: c.avMime ?? null,
        adv: exchange._avAdv.get(key) ?? null,
      }])),
    }
  },
  // Without an argument the waits are shortened; only a literal false brings them back, not 0 or
  // null.
  avFast(isHurried?: unknown): void {
    exchange.isHurried = isHurried !== false
  },
  // A first picture is told to nobody until the review is done. Here that step is taken at once,
  // unless keepReview leaves it open.
  async avSetBytes(base64: string, keepReview = false) {
    const done = await avSetMyBytes(b64dec(base64))
    if (done === 'first' && !keepReview) avReviewDone()
    return done ?? null
  },
  async avRemove(): Promise<void> {
    if (state.myAvatar) dropMyAvatar()
  },
  avPolicy: (policy: string) => avSetPolicy(policy),
  avShare: (key: PeerKey, on: boolean) => avSetShare(key, on),
  avHide: (key: PeerKey, on: boolean) => avSetHide(key, on),
  // Sends the given frame under the contact's send lock. A failure becomes false, and saveSoft
  // runs either way.
  async avSendRaw(key: PeerKey, frame: Hex): Promise<boolean> {
    const isSent = await withSendLock(key, () => sendFrame(key, avWire(key, unhex(frame)))).catch(() => false)
    saveSoft('debug')
    return isSent
  },
  async avPresence(key?: PeerKey): Promise<void> {
    await (key ? sendPresence(key) : broadcastPresence(true))
  },
  avPresenceBytes: (key: PeerKey) => hex(presenceFrame(key, false)),
  // In bytes. Null stands for no picture, a file that yields no bytes and an empty one alike.
  async avPeerSize(key: PeerKey): Promise<number | null> {
    const id = state.contacts[key]?.avBlob
    return (id && (await loadFileBytes(id))?.length) || null
  },
  avSniff: (base64: string) => avSniff(b64dec(base64)) ?? null,
  avCheck: async (base64: string) => (await avCheckImage(b64dec(base64))) ?? null,
  // An empty list can also mean that the store gave no answer.
  avFileIds: async () => [...(await fileNames()) ?? []],
}
