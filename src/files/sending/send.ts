/**
 * The one way in which a file leaves to a person. Its bubble stands at once; a sealed copy on this device comes before
 * anything else, and the queue goes on from there, over restarts and outages.
 */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { file2_max } from '../../core/index.ts'
import { established, flushOutboxSoon, pskWrapOn, queueReinit } from '../../messaging/index.ts'
import { anyReady } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message, PeerKey } from '../../state/types.ts'
import { addMessage, blobFromStored, DISK_FULL, fileKeysState, loadFileBytes, posterKey } from '../../store/index.ts'
import { amSecondary, mayChange, save } from '../../vault/index.ts'
import { recordOf, repaint } from '../records.ts'
import { byOlderRoad, olderRoad, refusalByOlderRoad } from '../road.ts'
import type { FileKind, PreparedFile } from '../types.ts'
import { metaOf, secondsSeen, shownFile, VN_VIEW_SECS } from './described.ts'
import { keepCopy, startUpload } from './lay.ts'
import { endTurn, kickUploads, takeTurn } from './queue.ts'

/** What could not be kept on a full disk, for this run: the message offers to try again. */
const kept = new Map<string, PreparedFile>()

/**
 * True once the file is on its way, however long that takes; a note to oneself stays on this device. False: nothing left and
 * nothing will, and the person was told why.
 * `again`: the failed message that is sent anew; it keeps its place.
 */
export async function sendFile(key: PeerKey, file: PreparedFile, again?: Message): Promise<boolean> {
  const c = state.contacts[key]
  if (!c) return false
  if (amSecondary()) return refuse(t('tab.readonly'))
  if (state.migrated) return refuseIn(key, t('sys.migratedSend'))
  const most = file2_max()
  if (file.bytes.size > most) return refuseIn(key, t('sys.fileTooBig', { mb: Math.floor(most / 2 ** 20) }))
  if (!c.saved && !file.own && !again && !anyReady('anonCh')) return refuseIn(key, t('sys.fileNoLink'))

  const why = byOlderRoad() && !c.saved && (await refusalByOlderRoad(key, file))
  if (why) return refuseIn(key, why)

  const turn = takeTurn(key, file.bytes.size)
  try {
    return await begin(key, c, file, turn.t0, again)
  } finally {
    endTurn(turn)
    kickUploads()
  }
}

async function begin(key: PeerKey, c: Contact, file: PreparedFile, t0: number, again?: Message): Promise<boolean> {
  const m = bubbleFor(c, key, file, again)
  const isThere = (): boolean => state.contacts[key] === c && (c.messages.includes(m) || !!c._older?.includes(m))
  const copy = await keepCopy(m, file, isThere)
  if ('err' in copy) return isThere() && notKept(key, c, m, file, !!file.own || !!again, copy.err)
  if (c.saved) {
    delete m.prog
    save('f2')
    repaint(m)
    return true
  }
  if (byOlderRoad()) {
    const road = await olderRoad()
    road.sendOlder(key, m, metaOf(file, c.disappearTtl), file.as, isThere)
    return true
  }
  if (!(await startUpload(key, m, copy, isThere, { t0, sz: file.bytes.size, meta: metaOf(file, c.disappearTtl) }))) {
    return isThere() && notKept(key, c, m, file, true, '')
  }
  kept.delete(m.id)
  // As a text would, a file to somebody without a session asks for one.
  if (!established(key) && !state.pendingFirst[key]) {
    queueReinit(key)
    flushOutboxSoon()
  }
  return true
}

const refuse = (why: string): false => {
  toast(why)
  return false
}
function refuseIn(key: PeerKey, why: string): false {
  addMessage(key, 'sys', why)
  save('f2')
  repaint()
  return false
}

// ── The bubble ───────────────────────────────────────────────────────────────────────────────────────────────────

function bubbleFor(c: Contact, key: PeerKey, file: PreparedFile, again?: Message): Message {
  const { as } = file
  const fresh: Omit<Message, 'id' | 'ts'> = {
    who: 'me', prog: 0,
    file: shownFile(file),
    ...(pskWrapOn(key) && { psk: true }),
    ...(as?.kind === 'note' && !c.saved && { ttlMs: secondsSeen(as) * 1000, ttlView: true }),
  }
  if (again && c.messages.includes(again)) {
    // In place: every other field is the new attempt's. Its old copy goes once the new one stands.
    const { id, ts, file: before } = again
    for (const field of Object.keys(again)) delete (again as unknown as Record<string, unknown>)[field]
    Object.assign(again, fresh, { id, ts })
    if (before?.id) Object.assign(again.file!, { id: before.id, ...(before.chunks && { chunks: before.chunks }) })
    repaint(again)
    return again
  }
  const m = addMessage(key, 'me', '')!
  delete m.text
  Object.assign(m, fresh)
  save('f2')
  repaint(m)
  return m
}

/** No copy on this device, so nothing was sent. A picked file is still where it was; anything else stays, to be tried again. */
function notKept(key: PeerKey, c: Contact, m: Message, file: PreparedFile, precious: boolean, err: string): false {
  delete m.prog
  if (precious) {
    m.failed = true
    kept.set(m.id, file)
    toast(t('sys.fileKeptRetry'))
  } else {
    c.messages = c.messages.filter((other) => other !== m)
    const why = t(err === DISK_FULL ? 'sys.fileNoRoom' : err === 'unreadable' ? 'sys.fileUnreadable' : 'sys.fileNotSentLocal')
    addMessage(key, 'sys', why)
    toast(why)
  }
  save('f2')
  repaint(m)
  return false
}

// ── Once more ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Sends a failed file again, into the same bubble. Says by itself why it can't. */
export async function retrySend(m: Message): Promise<void> {
  const key = Object.keys(state.contacts).find((k) => state.contacts[k]!.messages.includes(m))
  if (!key || !m.file || !m.failed) return
  if (!mayChange()) return
  const file = kept.get(m.id) ?? (await fromStored(m))
  if (!file) {
    const gone = !m.file.id || (!!state.fileKey && (await fileKeysState(m.file.id, m.file.chunks)) === 'gone')
    if (gone) m.noRetry = true
    toast(t(gone ? 'msg.retryGone' : 'msg.retryFail'))
    save('f2')
    return repaint(m)
  }
  await sendFile(key, file, m)
}

/** For a retry and for forwarding: the file of a message as it lies here. */
export async function fromStored({ file, ttlMs }: Message): Promise<PreparedFile | null> {
  const bytes = file?.id ? await blobFromStored(file.id, file.chunks, file.mime) : null
  if (!bytes || !file) return null
  const dur = file.dur ?? 0
  const poster = file.vid ? await loadFileBytes(posterKey(file.id!)) : null
  const as: FileKind | undefined = file.voice ? { kind: 'voice', dur, wave: file.wave ?? [] }
    : file.vnote ? { kind: 'note', dur, vttl: Math.round((ttlMs ?? 0) / 1000) || VN_VIEW_SECS }
      : file.vid ? { kind: 'video', ...(dur && { dur }), ...(file.th && { th: file.th }) } : undefined
  return {
    bytes, name: file.name || 'file', mime: file.mime || 'application/octet-stream', ...(file.w && file.h && { w: file.w, h: file.h }),
    ...(as && { as }), ...(poster && { poster }),
  }
}

/** Files attached before a restart and cut off while they were copied: nothing of them was sent. */
export function failInterrupted(): void {
  const lists = [...Object.values(state.contacts), ...Object.values(state.groups)].map(({ messages }) => messages)
  for (const m of lists.flat()) {
    if (m.prog === undefined || !m.file) continue
    const record = recordOf(m.id)
    if (record && record.ph < 2) continue
    delete m.prog
    if (!record) m.failed = true
  }
}
