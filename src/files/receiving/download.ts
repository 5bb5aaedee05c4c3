/**
 * One attempt to get a file: what the relays have goes piece by piece into the file store, and when all is there the file
 * is put together, checked and saved. Only then may the relays let go of it.
 */
import { hex, wipeBytes } from '../../base/bytes.ts'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { DAY_MS, MINUTE_MS, now, sleep, span } from '../../base/time.ts'
import { mail, scheduleRead } from '../../messaging/index.ts'
import { shuffled } from '../../net/index.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { activeDownloads, addMessage, archChange, idbDelFile, newChunkedId, newFileId, startLifetime } from '../../store/index.ts'
import { amSecondary, save, saveAhead, saveSoft } from '../../vault/index.ts'
import type { Assembled } from '../engine/fetch.ts'
import { repaint, fileMoved } from '../records.ts'
import { fileRelays, Places } from '../relays.ts'
import { engine } from '../thread.ts'
import { byOlderRoad, olderRoad } from '../road.ts'
import type { FileLink } from '../types.ts'
import { drain, isShut, type Attempt } from './drain.ts'
import { oweErases, oweReport } from './owed.ts'

/** The longest life of an envelope: an older link names nothing. */
export const F2_TTL_MS = 97 * DAY_MS
const WHOLE_MAX = 256 * 1024
const RECORDING_MAX = 32 * 2 ** 20
const SMALL = 4 * 2 ** 20
const GROUP_WAIT_MS = 5000

const large = new Places(2)
/** A voice note does not wait behind two films. */
const small = new Places(1)

const running = new Map<Message, Promise<boolean>>()
/** Called off: what came of it stays, and it goes on by a press alone. */
const halted = new WeakSet<Message>()
export const isFetching = (m: Message): boolean => running.has(m) && !halted.has(m)
/** When a message is tried again by itself, after so many attempts in a row: for want of pieces, or of a connection. */
const tries = new Map<Message, { short: number; cut: number; at: number }>()
export const mayTry = (m: Message): boolean => !running.has(m) && (tries.get(m)?.at ?? 0) <= now()
/** Those whose next attempt is due. */
export function* waitingFiles(): Generator<Message> {
  for (const m of [...tries.keys()]) {
    if (!m.f2w || !homeOf(m)) tries.delete(m)
    else if (mayTry(m)) yield m
  }
}
/** Ends the random wait of a group's file. */
const hurried = new Map<Message, () => void>()
/** No room on this device: waits for the person. */
const noRoom = new WeakSet<Message>()
/** Whether relays may still have it. */
export const isKept = ({ loc, ts }: Message): boolean => (loc?.['fm'] ? now() - ts <= F2_TTL_MS : !!loc && byOlderRoad())
export const isFull = (m: Message): boolean => noRoom.has(m)

export interface Home {
  key?: PeerKey
  messages: readonly Message[]
}
export function homeOf(m: Message): Home | undefined {
  for (const [key, { messages, _older }] of Object.entries(state.contacts)) {
    if (messages.includes(m) || _older?.includes(m)) return { key, messages }
  }
  const group = Object.values(state.groups).find(({ messages }) => messages.includes(m))
  return group && { messages: group.messages }
}

/** Nothing is fetched for somebody whom the person has not accepted: it would tell that they are here. */
export function isTrusted(m: Message): boolean {
  const key = m.from ?? homeOf(m)?.key
  const c = key ? state.contacts[key] : undefined
  if (m.from) return !c?.blocked && !c?.unknown
  return !!c && !c.blocked && !c.unknown && !c.saved
}

/** True once the file lies here. A press (`auto` false) begins anew whatever was given up. Callers share one attempt. */
export function fetchFile(m: Message, auto = false): Promise<boolean> {
  if (!auto) {
    if (amSecondary()) {
      toast(t('tab.readonly'))
      return Promise.resolve(false)
    }
    hurried.get(m)?.()
    for (const field of ['f2bad', 'dlFail', 'dlGone'] as const) delete m[field]
    noRoom.delete(m)
    tries.delete(m)
  }
  let attempt = running.get(m)
  // Asked for again while the one that was called off still ends.
  if (attempt && halted.has(m)) return auto ? attempt : attempt.then(() => fetchFile(m))
  if (!attempt) {
    attempt = begin(m, auto).catch(() => false).finally(() => {
      running.delete(m)
      halted.delete(m)
      delete m.dlProg
      repaint(m)
    })
    running.set(m, attempt)
  }
  return attempt
}

/** The person needs it no longer. False: nothing was under way. */
export function cancelFetch(m: Message): boolean {
  if (!isFetching(m)) return false
  halted.add(m)
  hurried.get(m)?.()
  unwant(m)
  repaint(m)
  return true
}

async function begin(m: Message, auto: boolean): Promise<boolean> {
  if (auto && m.from) {
    // Members of a group must not all come at the same moment.
    const hurry = new Promise<void>((resolve) => hurried.set(m, resolve))
    await Promise.race([sleep(span(Math.random() * GROUP_WAIT_MS)), hurry])
    hurried.delete(m)
  }
  if (!m.loc || !m.file || m.file.id || m.f2bad || amSecondary() || state.migrated || !isTrusted(m)) return false
  if (!isKept(m)) {
    m.dlGone = true
    unwant(m)
    return false
  }
  m.dlProg = 0
  fileMoved.emit(m)
  const line = (m.file.size ?? 0) <= SMALL && large.full ? small : large
  return line.with(async () => {
    const { loc } = m
    if (!loc || loc['fm']) return !!loc && pull(m, loc as unknown as FileLink)
    const road = await olderRoad()
    return road.fetchStream(m, () => !!homeOf(m) && !run.locking)
  })
}

/** It goes on by itself no longer. */
function unwant(m: Message): void {
  tries.delete(m)
  if (!m.f2w) return
  delete m.f2w
  saveSoft('f2')
}

const invisible = (): boolean => state.selfStatus === 'invisible'

async function pull(m: Message, link: FileLink): Promise<boolean> {
  if (!m.loc || !homeOf(m) || halted.has(m)) return false
  if (!m.f2w) {
    m.f2w = 1
    // Its time begins once it is here.
    if (m.ttlView) delete m.expiry
    save('f2')
  }
  const switches = mail.invisibleSwitches
  const unseen = (): boolean => invisible() || switches !== mail.invisibleSwitches
  if (unseen()) m.f2na = 1
  const progress = await engine.openFetch(link.fm)
  if (progress === 'wait') return later(m)
  if (progress === 'bad') return damaged(m, link)
  const { n, boxes } = progress
  let { have } = progress
  const attempt: Attempt = {
    fid: link.id, full: false, cut: false,
    stopped: () => !m.loc || halted.has(m) || run.locking || amSecondary() || !homeOf(m),
    progress(count) {
      if (count > have) tries.delete(m)
      have = Math.max(have, count)
      if (unseen()) m.f2na = 1
      m.dlProg = Math.min(99, Math.round((100 * have) / n))
      fileMoved.emit(m)
    },
  }
  if (have) attempt.progress(have)
  try {
    let answered = false
    const relays = shuffled(fileRelays())
    for (const [b, box] of boxes.entries()) {
      for (const relay of relays) {
        if (box.lacks === 0 || attempt.full || attempt.stopped()) break
        if (!isShut(relay, box.id)) answered = (await drain(attempt, relay, b, box)) || answered
      }
    }
    await engine.settleFetch(link.id)
    if (attempt.full) return full(m, have)
    if (attempt.stopped()) {
      if (m.loc && have) m.f2p = have
      return false
    }
    if (have < n) {
      if (!have && answered) m.dlGone = true
      return later(m, have, attempt.cut)
    }
    return await putTogether(m, link, unseen)
  } finally {
    await engine.closeFetch(link.id)
  }
}

/**
 * Relays that answered and lack pieces are left alone for long. Where the connection broke off nothing was refused: it goes on
 * as soon as a relay is there, or in moments if only some of them fell away.
 */
function later(m: Message, have?: number, wasCut = false): false {
  let { short, cut } = tries.get(m) ?? { short: 0, cut: 0 }
  let wait = 0
  if (!fileRelays().length) cut = 0
  else if (wasCut) wait = Math.min(5 * MINUTE_MS, 3000 * 2 ** cut++)
  else wait = Math.min(60 * MINUTE_MS, 5 * MINUTE_MS * 2 ** short++)
  tries.set(m, { short, cut, at: now() + span(wait) })
  m.dlFail = Number(m.dlFail ?? 0) + 1
  if (have) m.f2p = have
  else if (have === 0) delete m.f2p
  saveSoft('f2')
  return false
}

/** Said once; trying by itself would fill the disk again and again. */
function full(m: Message, have: number): false {
  noRoom.add(m)
  if (have) m.f2p = have
  unwant(m)
  const key = homeOf(m)?.key
  if (key) addMessage(key, 'sys', t('sys.fileRecvSaveFail'))
  save('f2')
  return false
}

async function damaged(m: Message, { id }: FileLink): Promise<false> {
  await engine.forgetFetch(id)
  m.f2bad = 1
  delete m.f2p
  unwant(m)
  save('f2')
  return false
}

async function putTogether(m: Message, link: FileLink, unseen: () => boolean): Promise<boolean> {
  const file = m.file!
  const { size = 0, mime = '' } = file
  const whole = size <= WHOLE_MAX || ((file.voice || file.vnote) && size <= RECORDING_MAX)
  const lid = whole ? newFileId() : newChunkedId()
  activeDownloads.set(lid, 0)
  const made: Assembled = await engine.assemble(link.id, lid, mime, size).catch(() => ({ kind: 'wait', have: link.n }))
  if (made.kind !== 'whole') {
    await idbDelFile(lid)
    if (made.kind === 'damaged') return damaged(m, link)
    if (made.kind === 'full') return full(m, made.have)
    later(m, made.have)
    // A few pieces come again: no reason to wait.
    if (made.kind === 'short') tries.delete(m)
    return false
  }
  const arrived = (message: Message): Message => {
    Object.assign(message.file!, { id: lid, f2: link.id, ...(made.chunks && { chunks: made.chunks }) })
    for (const field of ['loc', 'dlProg', 'dlFail', 'dlGone', 'f2p', 'f2na', 'f2w'] as const) delete message[field]
    return message
  }
  const home = homeOf(m)
  // Older history is kept in the archive, and what is in memory of it goes with the open chat.
  const archived = !!home?.key && !home.messages.includes(m)
  const named = archived ? await archChange(home.key!, m, arrived) : !!home
  if (!named) {
    await idbDelFile(lid)
    return named === null && later(m, link.n)
  }
  const muted = !!m.f2na || unseen()
  arrived(m)
  // What the archive names, only the collector may have missed.
  if (!archived) activeDownloads.delete(lid)
  tries.delete(m)
  // From now on it can be seen. In a group time begins without a look.
  const key = m.ttlView ? homeOf(m)?.key : undefined
  if (key) scheduleRead(key)
  else if (m.from) startLifetime(m)
  // Until the record names the copy on the disk, the pieces stay here and the file on the relays.
  if (!(await saveAhead('f2-rx'))) return true
  if (!muted && !unseen()) await letGo(m, link, made.days)
  await engine.forgetFetch(link.id)
  return true
}

/** A contact's file is erased from the relays; of a group's, its sender is told that one more has it. */
async function letGo(m: Message, link: FileLink, days: readonly number[]): Promise<void> {
  if (m.from) return oweReport(m.from, link.id)
  const key = homeOf(m)?.key
  const places = await engine.erasesFor(link.id)
  if (key) oweErases(key, places.flatMap(({ mailbox, place }, b) => (place.length && days[b] ? [{ mb: hex(mailbox), a: hex(place), d: days[b] }] : [])))
  for (const { place } of places) wipeBytes(place)
}
