/** A peer's session was replaced: its counters start anew, and what rode the old one is queued again or fails visibly. */
import { now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { markStopped, markWaiting } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { forgetWindow } from '../memory.ts'
import { neighbours } from '../ports.ts'
import { findMessage, repaintChat, rsHit } from './bubbles.ts'
import { retireSession, wasHeard } from './identity.ts'
import { isWipe } from './places.ts'
import { requeueUnacked } from './requeue.ts'
import { leaveSession } from './whereabouts.ts'

export function resetCounters(key: PeerKey): void {
  state._mut++
  abandonFrames(key, requeueUnacked(key))
  leaveSession(key)
  state.sendCtr[key] = 0
  state.recvCursor[key] = 0
  for (const part of [
    state.ackRx, state.recvDone, state.stuckSince, state._stuckP, state.seenFrames, state.outFrames, state.lastReadSent,
  ]) delete part[key]
  forgetWindow(key)
  const c = state.contacts[key]
  if (c) {
    delete c.ackRet
    delete c.delQ
    delete c.clrR
    delete c.shut
  }
  state.migStart[key] = now()
}

/** What the peer had not confirmed goes again on the next session, which the next frame or text begins. */
export function dropSession(key: PeerKey): void {
  const c = state.contacts[key]
  // It may still lie in the peer's queue, and must not become a session there once theirs is the one here.
  const unopened = c?.sx?.r === 'i' && !c.sx.ok ? c.oe?.slice(0, 16) : undefined
  if (state.sessions[key]) {
    retireSession(key)
    resetCounters(key)
  }
  state.pendingInit.delete(key)
  if (!c) return
  delete c.sx
  if (unopened) c.ackRet = unopened
}

/**
 * A small frame lies on the relays. The other side ends the session together with a chat that it was asked to delete: in a group with
 * them nothing on it would arrive any more, and an initiate that is carried there again would delete the next chat, too.
 */
export function endIfWiped(key: PeerKey, p: Hex): void {
  if (!isWipe(p)) return
  dropSession(key)
  save('wiped')
}

/**
 * The peer's frame queue is about to be dropped. Bubbles of its frames turn failed, so that the person can send them
 * again, except texts that went back into the outbox (`requeued`). Groups mark their own.
 */
function abandonFrames(key: PeerKey, requeued: ReadonlySet<string>): void {
  const c = state.contacts[key]
  const frames = state.outFrames[key] ?? []
  if (!c) return
  const copies = [...c.gmU ?? [], ...frames].flatMap(({ gm }) => (gm ? [gm] : []))
  delete c.gmU
  if (copies.length) neighbours.groupCopiesLost(key, copies)
  // With the first session of two people nothing is replaced. Thirty who meet in a group would do little else than ask each other.
  if (wasHeard(c)) neighbours.memberAnew(key)
  if (!frames.length) return
  let lost = false
  const files = new Set(frames.flatMap((frame) => frame.fm ?? []))
  for (const m of c.messages) {
    if (m.who !== 'me' || !files.has(m.id) || m.st === 2) continue
    // The next session brings its link once more.
    if (neighbours.fileIsOffered(m)) markWaiting(m)
    else markStopped(m)
    lost = true
  }
  for (const { rs } of frames) {
    const m = rs && findMessage(c, rsHit(rs))
    if (!m || m.st === 2 || requeued.has(m.id)) continue
    markStopped(m)
    lost = true
  }
  if (lost) repaintChat(key)
}
