/**
 * Where a message has been: under which counters the peer may hold it, and how it is taken back from all of them. What rode
 * a first contact has the counter 0, the frame of ratchet counter n has n + 1. Counters start anew with each session, so an
 * earlier one names the message only together with the hash of what it says.
 */
import { hex } from '../../base/bytes.ts'
import { pfObj, pfTag } from '../../state/ledgers.ts'
import { state } from '../../state/state.ts'
import type { Hex, Message, OutFrame, PeerKey } from '../../state/types.ts'
import { forgetCopy } from '../../store/index.ts'
import { msgDelBody, msgDelHash, msgDelKey } from '../payload/retract.ts'
import { eachMine, rsHit } from './bubbles.ts'
import { established } from './identity.ts'
import { controlItem, queueInOrder } from './places.ts'

// ── Has it left? ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Sealed by this page and never handed to a deposit: such a frame can still be taken back. */
const untried = new WeakSet<OutFrame>()
export const noteSealed = (frame: OutFrame): void => void untried.add(frame)
/** From here on a relay may hold it, whatever the attempt returns. */
export const noteLeaving = (frame: OutFrame): void => void untried.delete(frame)
export const neverLeft = (frame: OutFrame): boolean => !!frame.nx || untried.has(frame)

// ── Under which counters? ────────────────────────────────────────────────────────────────────────────────────────

/**
 * The counter that an own message got on the present session once enough relays had it. An archived one keeps the counter it
 * had when it left the live list, also where that session is long replaced and its number means another message now.
 */
export function counterOf(key: PeerKey, m: Message): number | undefined {
  const replaced = m.archSeq !== undefined && (m.sat ?? m.ts) < (state.migStart[key] ?? 0)
  return replaced ? undefined : m.sctr
}

/** What the next frame to the peer gets: noted with its lock held, before the frame is sealed. */
export const nextCounter = (key: PeerKey): number => (state.sendCtr[key] ?? 0) + 1

/** Under which one relay may have given an own message to the peer while too few of them have it. */
export function underWay(key: PeerKey, m: Message): number[] {
  const first = pfObj(key)
  const rodeFirst = !!(first?.out || first?.sent)
    && (first.own === pfTag({ key, ts: m.ts, id: m.id }) || (!!m.mid && state.contacts[key]?.sx?.mid === m.mid))
  const frames = (state.outFrames[key] ?? []).flatMap((frame) =>
    (frame.rs && !neverLeft(frame) && rsHit(frame.rs)(m) ? frame.rs.n + 1 : []))
  return rodeFirst ? [0, ...frames] : frames
}

/** All under which the peer may hold the message, whoever wrote it. */
export function placesOf(key: PeerKey, m: Message): number[] {
  const places = m.who === 'me'
    ? [...m.was ?? [], ...underWay(key, m), m.sctr]
    : [...m.rctrs ?? [], m.rctr]
  return [...new Set(places.filter((place) => place !== undefined))]
}

const WAS_MAX = 4

/** The message goes once more, or its session ends: its counter will mean another one, yet the peer may have it from there. */
export function leaveBehind(key: PeerKey, m: Message): void {
  const places = [...underWay(key, m), ...(m.sctr === undefined ? [] : [m.sctr])]
  if (places.length) m.was = [...m.was ?? [], ...places].slice(-WAS_MAX)
  delete m.sctr
  forgetCopy(m)
}
/** Called before the frame queue of the session is dropped. */
export function leaveSession(key: PeerKey): void {
  const c = state.contacts[key]
  if (c) eachMine(c, (m) => leaveBehind(key, m))
}

// ── Taking it back ───────────────────────────────────────────────────────────────────────────────────────────────

/** The message that a request to delete names. */
export const isNamed = (key: PeerKey, who: Message['who'], counter: number, hash: Hex) => (m: Message): boolean =>
  m.who === who && !!msgDelKey(m) && placesOf(key, m).includes(counter) && msgDelHash(m) === hash

/**
 * Asks the peer to delete its copies of a message that is about to go here. Queued rather than sent, since the person will
 * not ask again: it outlives a crash and a replaced session, and follows a message that is still on its way. Saved by whoever
 * removes the message. False: the peer cannot have it, or it cannot be named.
 */
export function takeBack(key: PeerKey, m: Message): boolean {
  const places = msgDelKey(m) ? placesOf(key, m) : []
  for (const place of places) queueDeletion(key, place, msgDelHash(m), m.who === 'me')
  return places.length > 0
}

/** A text that waits or has failed is taken back unasked, where it goes. */
export const goesUnasked = (m: Message): boolean => m.who === 'me' && !m.file && !!(m.pending || m.failed)

/** Deleting it for both can be offered. */
export function canTakeBack(key: PeerKey, m: Message): boolean {
  return !goesUnasked(m) && established(key) && !!msgDelKey(m) && placesOf(key, m).length > 0
}

/** A first contact landed, or may have, after its text was deleted here. */
export const takeBackFirst = (key: PeerKey, text: string): void => queueDeletion(key, 0, msgDelHash({ text }), true)

function queueDeletion(key: PeerKey, counter: number, hash: Hex, mine: boolean): void {
  const body = hex(msgDelBody(counter, hash, mine)!)
  if (!state.outbox.some((item) => item.key === key && item.p === body)) queueInOrder(controlItem(key, body))
}
