/**
 * What it proves that somebody says nothing. They may be away for weeks, invisible, or unable to answer: only where a word would have come
 * and been heard does its absence mean something. "Not sent" needs proof as much as "delivered".
 */
import { DAY_MS, HOUR_MS, now, since, span } from '../base/time.ts'
import { state } from '../state/state.ts'
import type { Contact, Message } from '../state/types.ts'
import { fateOf, markStopped, type Writable } from './fate.ts'

/** Until this age an own text that never arrived may go again. */
export const REQ_AGE = 30 * DAY_MS
/** Relays keep mail for a month. */
const KEPT_MS = 30 * DAY_MS
/** Whoever was here in the last days of it would have heard that it came. */
const WATCH_MS = 10 * DAY_MS

// ── What is heard of them ────────────────────────────────────────────────────────────────────────────────────────

/** A frame of theirs opened here. True after so long a silence that relays have let go of all that they were told meanwhile. */
export function noteHeard(c: Writable<Contact>): boolean {
  const isBack = since(c.lastIn ?? 0) > REQ_AGE
  c.lastIn = now()
  if (isBack) c.anew = c.lastIn
  return isBack
}

/** They name what came before an absence, and have not named all yet: the rest may follow. */
export const noteNaming = (c: Writable<Contact>): void => void (c.anew = now())

/** Their newest frame confirms nothing, though there is something to confirm: they are invisible. */
export function noteHidden(c: Writable<Contact>): void {
  if (c.lastIn) c.hidAt = c.lastIn
}

/** All relays have the text to which it was given: whoever speaks later and confirms nothing has had it before their eyes. */
export const noteWhole = (m: Writable<Message>): void => void (m.all = 1)

/** It goes once more, or its session ends: what was known of its copy at the relays says nothing about the next one. */
export function forgetCopy(m: Writable<Message>): void {
  delete m.all
  delete m.w
}

// ── Who is invisible ─────────────────────────────────────────────────────────────────────────────────────────────

/** Their own words show what they have read: what was sent before they last spoke. 0 for everybody else. */
export const answeredUntil = ({ hidAt, lastIn }: Contact): number => (hidAt && hidAt === lastIn && hidAt <= now() ? hidAt : 0)

/**
 * It goes once more only for a day, or all of a month would, again and again. One that some relay lacked may not have reached them.
 */
export const isAnswered = (c: Contact, m: Message): boolean => m.st === 1 && !!m.all && (m.sat ?? m.ts) < answeredUntil(c) - DAY_MS

// ── What will not arrive by itself any more ──────────────────────────────────────────────────────────────────────

/** The upload behind the message still stands: each new session brings its link once more. */
type IsOffered = (m: Message) => boolean

/** Says so at all for which `isLost` knows that nothing can bring them. True when there was one. */
export function sayLost(c: Contact, isOffered: IsOffered, isLost: (m: Message) => boolean): boolean {
  // Nobody is told who reads them before the first answer, and an older build confirms nothing, whatever it reads.
  if (!c.lastIn || !c.sync) return false
  let said = false
  for (const m of [...c.messages, ...c._older ?? []]) {
    if (m.who !== 'me') continue
    const fate = fateOf(m)
    const mayBeLost = m.file ? (fate === 'left' || fate === 'sent') && !!m.file.f2 && !isOffered(m) : fate === 'sent' && !!m.mid && !!m.text
    // They spoke after it, and were invisible: most likely it was read.
    if (!mayBeLost || (m.sat ?? m.ts) < (c.hidAt ?? 0) || !isLost(m)) continue
    markStopped(m)
    said = true
  }
  if (said) state._mut++
  return said
}

export interface Listening {
  t: number
  /** Since when this device is online, and when it was before. */
  online: number
  wentAt: number
  /** Their session began. */
  begun: number
  /** All that they laid for us on it was read. */
  isReadUp: boolean
}

/** Nothing of a text lies at the relays any more, and its reader has not said that it came. */
export function sayGone(c: Contact, isOffered: IsOffered, { t, online, wentAt, begun, isReadUp }: Listening): boolean {
  // They say first what came before a long absence, on a session that begins after it, and when they hear of us again.
  const hasSaid = isReadUp && since(begun) >= span(HOUR_MS) && (c.lastIn ?? 0) - (c.anew ?? 0) >= span(HOUR_MS)
  return sayLost(c, isOffered, (m: Writable<Message>) => {
    const sentAt = m.sat ?? m.ts
    const left = t - sentAt
    // Away for so long since, this device may have missed the word: relays let go of that, too.
    if (online - wentAt > KEPT_MS && wentAt < sentAt + KEPT_MS) delete m.w
    if (left > KEPT_MS - WATCH_MS && left <= KEPT_MS) m.w = 1
    // What rode an earlier session is opened by nobody. Whoever speaks after that would have confirmed it.
    const goneAt = m.sctr === undefined ? begun : sentAt + KEPT_MS
    return t - m.ts > REQ_AGE && ((left > KEPT_MS && !!m.w) || (hasSaid && (c.lastIn ?? 0) > goneAt))
  })
}
