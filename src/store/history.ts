/**
 * A chat keeps its newest messages in memory and in the record, which is rewritten with every save; the others move to the
 * archive and are paged back in. They leave the live list only once the disk has them: until then every save still holds
 * them, and a full disk costs no history.
 */
import { signal } from '../base/signal.ts'
import { DAY_MS, now } from '../base/time.ts'
import { state } from '../state/state.ts'
import type { Contact, Message, PeerKey } from '../state/types.ts'
import { isUnderWay } from '../state/under-way.ts'
import { amSecondary, coalesceOn, fixFileMeta, may, save } from '../vault/index.ts'
import { isAnswered, REQ_AGE } from './silence.ts'
import { archDelAll, archDeleteContact, archDelMsg, archDelRange, archDropMsgId, archMaxSeq, archPutAll, archRead, goneName } from './archive.ts'
import { startLifetime } from './expiry.ts'
import { restoring } from './files/in-flight.ts'

export const RECENT_CAP = 400
export const LIVE_N = 120
const LIVE_SLACK = 40
const ARCH_PAGE = 100
const UNREAD_MS = DAY_MS
/** So long it waits in the live list for the word of its reader, who may be away for two months. */
const UNCONFIRMED_MS = 3 * REQ_AGE

/** They stand there by their `archSeq` from now on; the save that says so follows. */
export const wentToArchive = signal<{ k: PeerKey; messages: Message[] }>()

/** On their way to the archive: no second move takes them along. */
const moving = new WeakSet<Message>()
/** An import empties and fills the archive: what went there meanwhile would be lost. */
const mayMove = (): boolean => may('archive') && restoring._blobRestoring === 0

/** An archived message would outlive its timer: the sweep of expired ones watches the live lists only. */
const isTimed = (m: Message): boolean => !!m.expiry || !!m.playMs || !!(m.ttlView && m.ttlMs)

/**
 * Deletes the older messages of a chat. False: the store did not confirm it. The record then remembers to try again, and
 * until it worked nothing of that archive is read or added to: cleared messages must not come back.
 */
export async function archForget(k: PeerKey): Promise<boolean> {
  if (!state.archGone.includes(k)) state.archGone.push(k)
  if (!(await archDeleteContact(k))) return false
  state.archGone = state.archGone.filter((other) => other !== k && !other.startsWith(goneName(k, '')))
  save('archive-gone')
  return true
}

/** One message, and as much: deleted is deleted, whether or not the store answers just now. */
export async function archForgetMessage(k: PeerKey, id: string, seq?: number): Promise<boolean> {
  const name = goneName(k, id)
  if (!state.archGone.includes(name)) state.archGone.push(name)
  if (!(await (seq === undefined ? archDropMsgId(k, id) : archDelMsg(k, seq)))) return false
  state.archGone = state.archGone.filter((other) => other !== name)
  save('archive-gone')
  return true
}

/** What the store did not confirm before. */
async function forgetAgain(): Promise<void> {
  for (const name of [...state.archGone]) {
    const [k, id] = name.split('/') as [PeerKey, string?]
    await (id === undefined ? archForget(k) : archForgetMessage(k, id))
  }
}

const isForgotten = async (k: PeerKey): Promise<boolean> => !state.archGone.includes(k) || (!amSecondary() && archForget(k))

/**
 * After every append. A full list's oldest messages go to the archive; those under way stay, and disappearing ones with their
 * clock started.
 */
export function capMessages(c: Contact, k: PeerKey, cap = RECENT_CAP): void {
  void archiveOverflow(c, k, cap)
}

/** The same, settled once what could move has left the live list. */
export async function archiveOverflow(c: Contact, k: PeerKey, cap: number): Promise<number> {
  const cut = c.messages.length - cap
  if (cut <= 0 || !mayMove()) return 0
  const pushedOut = c.messages.slice(0, cut)
  for (const message of pushedOut) if (message.who === 'them' && message.ttlView) startLifetime(message)
  const at = now()
  return moveToArchive(c, k, pushedOut.filter((message) => !isTimed(message) && !isUnderWay(message) && !isUnconfirmed(c, message, at)))
}

/** On a relay, and not with its reader yet. A file has no tick of its own before it is, and between two sessions no counter. */
const isAtRelays = (m: Message): boolean => m.who === 'me' && !m.read && (m.st === 1 || (!!m.file && !m.st && (m.sctr !== undefined || !!m.was?.length)))
/** It may have to go again, and only what is live does. What lies closed at its reader goes once both hold the same secret. */
const isUnconfirmed = (c: Contact, m: Message, at: number): boolean =>
  (isAtRelays(m) && !isAnswered(c, m) && at - (m.sat ?? m.ts) < UNCONFIRMED_MS) || (!!m.pskMis && at - m.ts < REQ_AGE)

/** What the periodic trim leaves live: it is still timed, under way, or waits for its mark. Only live texts go again. */
function isLiveExempt(c: Contact, m: Message, at: number): boolean {
  return isTimed(m) || isUnderWay(m) || isUnconfirmed(c, m, at) || (m.who === 'me' && !m.read && at - m.ts < UNREAD_MS)
}

let sweeping = false

/** Keeps the record near one screenful of history a chat. Gives the number of messages moved. */
export async function archiveSweep(): Promise<number> {
  if (!coalesceOn() || sweeping || !mayMove()) return 0
  sweeping = true
  let moved = 0
  try {
    await forgetAgain()
    for (const [k, c] of Object.entries(state.contacts)) {
      if (!mayMove()) break
      if (c.messages.length <= LIVE_N + LIVE_SLACK || isPaged(c, k)) continue
      const at = now()
      const older = c.messages.slice(0, c.messages.length - LIVE_N)
      moved += await moveToArchive(c, k, older.filter((message) => message.id && !isLiveExempt(c, message, at)), () => !isPaged(c, k))
    }
  } finally {
    sweeping = false
  }
  return moved
}

/** The person reads older pages of this chat: nothing may move under their eyes. */
const isPaged = (c: Contact, k: PeerKey): boolean => state.selected === k && !!c._older

/** The last move of each chat: the store answers in any order, and the next one would take a place before it. */
const lastMoves = new Map<PeerKey, Promise<number>>()

async function moveToArchive(c: Contact, k: PeerKey, chosen: Message[], stillMay = () => true): Promise<number> {
  const messages = chosen.filter((message) => !moving.has(message))
  if (!messages.length) return 0
  messages.forEach((message) => moving.add(message))
  const move = (lastMoves.get(k) ?? Promise.resolve(0)).catch(() => 0).then(() => moveNow(c, k, messages, stillMay))
  lastMoves.set(k, move)
  try {
    return await move
  } finally {
    if (lastMoves.get(k) === move) lastMoves.delete(k)
  }
}

async function moveNow(c: Contact, k: PeerKey, messages: Message[], stillMay: () => boolean): Promise<number> {
  const clearings = c._clr
  const mayGoOn = (): boolean => state.contacts[k] === c && c._clr === clearings && mayMove() && stillMay()
  try {
    if (!(await isForgotten(k)) || !mayGoOn()) return 0
    const highest = await archMaxSeq(k)
    if (highest === null || !mayGoOn()) return 0
    if (highest >= (c.archSeq ?? 0)) {
      await dropCopies(c, k, highest)
      if (!mayGoOn()) return 0
    }
    // Never over stored records, also where a lost save took the contact's own number back. Reserved before the next wait.
    const first = Math.max(c.archSeq ?? 0, highest + 1)
    const atNewest = c._archCursor == null || c._archCursor >= (c.archSeq ?? 0)
    c.archSeq = first + messages.length
    if (atNewest) c._archCursor = c.archSeq

    const written = messages.map((message) => JSON.stringify(message))
    // A write given up may still land: the messages stay live, and no copy of them may stay behind.
    if (!(await archPutAll(k, first, messages)) || !mayGoOn()) {
      await archDelRange(k, first, messages.length)
      return 0
    }
    return leaveLiveList(c, k, first, messages, written)
  } finally {
    messages.forEach((message) => moving.delete(message))
  }
}

/**
 * The save that let messages go was lost, so they are live again. What the archive has of them goes: of two copies, one would
 * outlive the deletion of the message.
 */
async function dropCopies(c: Contact, k: PeerKey, highest: number): Promise<void> {
  const stored = await archRead(k, c.archSeq ?? 0, highest + 1)
  const live = new Set(c.messages.map(({ id }) => id))
  const copies = stored?.filter(({ id }) => live.has(id)) ?? []
  if (copies.length) await archDelAll(k, copies.map(({ archSeq }) => archSeq!))
}

function leaveLiveList(c: Contact, k: PeerKey, first: number, messages: Message[], written: string[]): number {
  const live = new Set(c.messages)
  const gone = messages.filter((message, at) => {
    if (live.has(message) && JSON.stringify(message) === written[at]) {
      message.archSeq = first + at
      return true
    }
    // Deleted meanwhile: its copy must not come back from the archive. One that changed goes with the next move.
    void archDelMsg(k, first + at)
    return false
  })
  const left = new Set(gone)
  c.messages = c.messages.filter((message) => !left.has(message))
  // Paging has passed their numbers already: they stay in view between the pages and the live list.
  if (c._older && c._archCursor! <= first) c._older.push(...gone)
  if (!gone.length) return 0
  wentToArchive.emit({ k, messages: gone })
  save('archive')
  return gone.length
}

/** Puts one page of older messages before `_older`; false when there is nothing to read or the store gives no answer. */
export async function loadOlder(k: PeerKey): Promise<boolean> {
  const c = state.contacts[k]
  if (!c || !((c._archCursor ?? 0) > 0) || !(await isForgotten(k))) return false
  const page: Message[] = []
  while (!page.length && c._archCursor! > 0) {
    const from = c._archCursor!
    const low = Math.max(0, from - ARCH_PAGE)
    const stored = await archRead(k, low, from)
    // Meanwhile a second press brought this page, or the chat was cleared or opened anew.
    if (!stored || state.contacts[k] !== c || c._archCursor !== from) return false
    const known = new Set([...c.messages, ...(c._older ?? [])].map((message) => message.id))
    for (const message of stored) {
      if (message.id && known.has(message.id)) continue
      known.add(message.id)
      page.push(fixFileMeta(message))
    }
    c._archCursor = low
  }
  // What had to stay live for longer went to the archive behind what was said after it.
  c._older = [...page, ...(c._older ?? [])].sort((a, b) => (a.ts || 0) - (b.ts || 0))
  return true
}
