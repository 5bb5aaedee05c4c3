/**
 * The one way in which a file leaves, to a person and to a group alike. Its bubble stands at once; a sealed copy on this device
 * comes before anything else, and the queue goes on from there, over restarts and outages.
 */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { file2_max } from '../../core/index.ts'
import type { Wording } from '../../state/notes.ts'
import { state } from '../../state/state.ts'
import type { FileRef, Message } from '../../state/types.ts'
import { blobFromStored, DISK_FULL, fileKeysState, loadFileBytes, markLeft, markStopped, markUploading, posterKey } from '../../store/index.ts'
import { jot, keepingRole, mayChange, save, strike } from '../../vault/index.ts'
import { prepareFile } from '../cleaning.ts'
import { messageOf, recordOf, repaint } from '../records.ts'
import type { FileKind, PreparedFile } from '../types.ts'
import { metaOf, shownFile, VN_VIEW_SECS } from './described.ts'
import { keepCopy, startUpload } from './lay.ts'
import { endTurn, kickUploads, takeTurn, type Turn } from './queue.ts'

/** Where a file goes. What differs between people, groups and the own notes stands here alone. */
export interface Addressee {
  /** The contact, or "g:" and a group's id. */
  readonly k: string
  /** What is said there, in memory. Nothing once it is gone, or was read again. */
  messages(): Message[] | undefined
  /** Puts a message from me at its end. */
  add(): Message
  /** Gives the message of this file what messages have there. */
  dress(m: Message, file: PreparedFile | File): void
  /** Why nothing went: told where it is looked for. `late`: by now the person may look at something else. */
  tell(why: Wording, late?: boolean): void
  /** Code of the timer by which messages disappear. */
  readonly timer: number
  /** Notes to oneself: nothing leaves this device. */
  readonly stays?: boolean
  /** It takes another road once the copy stands. Gives why it can't. */
  otherRoad?(m: Message, file: PreparedFile, isThere: () => boolean): Promise<Wording | undefined>
  /** It is on its way. */
  begun?(): void
}

/** What could not be kept on a full disk, for this run: the message offers to try again. */
const kept = new Map<string, PreparedFile>()
/** Shown, and not ready to leave yet. */
const preparing = new Set<string>()
export const isPreparing = ({ id }: Message): boolean => preparing.has(id)

/** Nobody deleted it, and the record was not read again. */
const isWanted = ({ k }: Addressee, m: Message): boolean => messageOf({ k, id: m.id }) === m

/**
 * True once the file is on its way, however long that takes; a note to oneself stays on this device. False: nothing left and
 * nothing will, and the person was told why.
 * `again`: the failed message that is sent anew; it keeps its place.
 */
export async function sendTo(to: Addressee, file: PreparedFile, again?: Message): Promise<boolean> {
  if (isTooLarge(to, file.bytes)) return false
  const turn = takeTurn(to.k, file.bytes.size)
  return keepingRole(() => leave(to, bubbleFor(to, file, again), file, turn, !!file.own || !!again)).finally(() => ended(turn))
}

/** One after another: each may be as large as the memory allows. */
let before: Promise<unknown> = Promise.resolve()

/**
 * A file as it was picked. Its bubble stands at the press, also while others are made ready before it: whoever closes the page
 * finds what did not go. True and false as above.
 */
export async function sendPicked(to: Addressee, picked: File): Promise<boolean> {
  if (isTooLarge(to, picked)) return false
  const turn = takeTurn(to.k, picked.size)
  const m = bubbleFor(to, picked)
  preparing.add(m.id)
  // Another tab could not read what was picked in this one.
  const mine = keepingRole(() => before.then(async () => {
    const file = await prepareFile(picked)
    if (!isWanted(to, m)) return false
    const why: Wording | undefined = file === 'unreadable' ? ['sys.fileUnreadable'] : 'why' in file ? file.why : undefined
    // What stays on this device may stay as it is.
    const ready = why === undefined ? file as PreparedFile : to.stays && file !== 'unreadable' ? plain(picked) : undefined
    if (!ready) return takeAway(to, m, why!)
    m.file = shownFile(ready)
    return leave(to, m, ready, turn, false)
  })).finally(() => {
    preparing.delete(m.id)
    ended(turn)
  })
  before = mine.catch(() => {})
  return mine
}

const plain = (file: File): PreparedFile => ({ bytes: file, name: file.name, mime: file.type || 'application/octet-stream' })

function isTooLarge(to: Addressee, { size }: Blob): boolean {
  const most = file2_max()
  if (size > most) to.tell(['sys.fileTooBig', { mb: Math.floor(most / 2 ** 20) }])
  return size > most
}

function ended(turn: Turn): void {
  endTurn(turn)
  kickUploads()
}

/** `precious`: nobody has it but this page. */
async function leave(to: Addressee, m: Message, file: PreparedFile, { t0 }: Turn, precious: boolean): Promise<boolean> {
  const isThere = (): boolean => isWanted(to, m)
  const copy = await keepCopy(m, file, isThere)
  if ('err' in copy) return isThere() && notKept(to, m, file, precious, copy.err)
  jotFile(to, m)
  if (to.stays) {
    markLeft(m)
    save('f2')
    repaint(m)
    return true
  }
  if (to.otherRoad) {
    const why = await to.otherRoad(m, file, isThere)
    return why === undefined || takeAway(to, m, why)
  }
  if (!(await startUpload(to.k, m, copy, isThere, { t0, sz: file.bytes.size, meta: metaOf(file, to.timer) }))) {
    return isThere() && notKept(to, m, file, true, '')
  }
  kept.delete(m.id)
  to.begun?.()
  return true
}

// ── The bubble ───────────────────────────────────────────────────────────────────────────────────────────────────

function bubbleFor(to: Addressee, file: PreparedFile | File, again?: Message): Message {
  const shown: FileRef = file instanceof File ? { name: file.name, mime: file.type, size: file.size } : shownFile(file)
  const m = again && to.messages()?.includes(again) ? again : to.add()
  if (m === again) {
    // In place: every other field is the new attempt's. Its old copy goes once the new one stands.
    const { id, chunks } = m.file ?? {}
    for (const field of Object.keys(m)) if (field !== 'id' && field !== 'ts') delete (m as unknown as Record<string, unknown>)[field]
    if (id) Object.assign(shown, { id, ...(chunks && { chunks }) })
  }
  delete m.text
  Object.assign(m, { who: 'me', file: shown })
  markUploading(m, 0)
  to.dress(m, file)
  jotFile(to, m)
  save('f2')
  repaint(m)
  return m
}

/**
 * No copy on this device, so nothing was sent. A picked file is still where it was; anything else stays, to be tried again, unless its
 * chat was cleared.
 */
function notKept(to: Addressee, m: Message, file: PreparedFile, precious: boolean, err: string): false {
  if (!precious || !to.messages()?.includes(m)) {
    return takeAway(to, m, [err === DISK_FULL ? 'sys.fileNoRoom' : err === 'unreadable' ? 'sys.fileUnreadable' : 'sys.fileNotSentLocal'])
  }
  markStopped(m)
  kept.set(m.id, file)
  toast(t('sys.fileKeptRetry'))
  save('f2')
  repaint(m)
  return false
}

function takeAway(to: Addressee, m: Message, why: Wording): false {
  const messages = to.messages()!
  const at = messages.indexOf(m)
  if (at < 0) markStopped(m) // Cleared meanwhile: nothing waits for it any more.
  else messages.splice(at, 1)
  strike('file', nameOf(m))
  to.tell(why, true)
  save('f2')
  repaint(m)
  return false
}

// ── Once more ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Sends a failed file again, into the same bubble. Says by itself why it can't. */
export async function sendAgain(to: Addressee, m: Message): Promise<void> {
  if (!m.file) return
  if (!mayChange()) return
  const file = kept.get(m.id) ?? (await fromStored(m))
  if (!file) {
    const gone = !m.file.id || (!!state.fileKey && (await fileKeysState(m.file.id, m.file.chunks)) === 'gone')
    if (gone) m.noRetry = true
    toast(t(gone ? 'file.retryGone' : 'msg.retryFail'))
    save('f2')
    return repaint(m)
  }
  // A photo that was to vanish still does.
  await sendTo(to, m.ttlView && !file.as ? { ...file, seconds: m.ttlMs! / 1000 } : file, m)
}

/** The button to send it again says from the start that it can't. */
async function noteGone(m: Message): Promise<void> {
  if (m.file!.id && (await fileKeysState(m.file!.id, m.file!.chunks)) !== 'gone') return
  if (m.failed) m.noRetry = true
  repaint(m)
}

/** For a retry and for forwarding: the file of a message as it lies here. */
export async function fromStored({ file, ttlMs, playMs = ttlMs }: Message): Promise<PreparedFile | null> {
  const bytes = file?.id ? await blobFromStored(file.id, file.chunks, file.mime) : null
  if (!bytes || !file) return null
  const dur = file.dur ?? 0
  const poster = file.vid ? await loadFileBytes(posterKey(file.id!)) : null
  const as: FileKind | undefined = file.voice ? { kind: 'voice', dur, wave: file.wave ?? [] }
    : file.vnote ? { kind: 'note', dur, vttl: Math.round((playMs ?? 0) / 1000) || VN_VIEW_SECS }
      : file.vid ? { kind: 'video', ...(dur && { dur }), ...(file.th && { th: file.th }) } : undefined
  return {
    bytes, name: file.name || 'file', mime: file.mime || 'application/octet-stream', ...(file.w && file.h && { w: file.w, h: file.h }),
    ...(as && { as }), ...(poster && { poster }),
  }
}

interface Kept {
  k: string
  m: Message
}
const nameOf = ({ id }: Message): string => `file ${id}`
/** A large record takes its time to the disk. Without it the bubble would be gone, and nobody would find the copy again. */
const jotFile = ({ k }: Addressee, m: Message): void => jot('file', nameOf(m), { k, m } satisfies Kept)

/** The page died before the record that names the file was on the disk. Where its copy was, it can be sent again. */
export function takeKept(_name: string, { k, m }: Kept): void {
  const known = messageOf({ k, id: m.id })
  if (known) known.file = m.file
  // In a group it would lack its place among what others said.
  else state.contacts[k]?.messages.push(m)
}

/** After a start: files that were cut off while they were copied. Nothing of them was sent, and where no copy stands, nothing can be. */
export function failInterrupted(): void {
  const lists = [...Object.values(state.contacts), ...Object.values(state.groups)].map(({ messages, cleared = [] }) => [...cleared, ...messages])
  for (const m of lists.flat()) {
    if (!m.file) continue
    const record = recordOf(m.id)
    if (m.prog !== undefined && !record) markStopped(m)
    else if (m.prog !== undefined && record!.ph >= 2) markLeft(m)
    if (m.failed && !m.noRetry && !kept.has(m.id)) void noteGone(m)
  }
}
