/**
 * What the peer says about our frames, and which of its texts we have seen. Acknowledgements settle bubbles as delivered,
 * send lost texts once more, and tell when one side's record was put back to an older state.
 */
import { hex } from '../../base/bytes.ts'
import { DAY_MS, now, since, span } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { Contact, Hex, Message, PeerKey } from '../../state/types.ts'
import { tripwire } from '../healing/reinit.ts'
import { neighbours } from '../ports.ts'
import { flushOutboxSoon } from '../sending/outbox.ts'
import { allMessages, eachMine, itemHit, repaintChat } from '../session/bubbles.ts'
import { X_ACK, X_MIDACK, X_PSKT, xGet } from '../session/ext.ts'
import { deadAdd, sidOf } from '../session/identity.ts'
import { isMid } from '../session/mids.ts'
import { readAck } from '../session/received.ts'
import { requeueControl, requeueMsgs } from '../session/requeue.ts'
import { counterOf, neverLeft } from '../session/whereabouts.ts'
import { pskTagCheck } from './locked.ts'

const SKIP_RANGES = 32

/** Only after the frame that carried the record decrypted. */
export function handleExt(peer: PeerKey, ext: Uint8Array): void {
  const c = state.contacts[peer]
  if (!c || !ext.length) return
  if (!c.sync) {
    c.sync = true
    state._mut++
  }
  const tag = xGet(ext, X_PSKT)
  if (tag?.length === 4) {
    const seen = tag.some(Boolean) ? hex(tag) : '' // Zeros: the peer holds no key.
    if (seen !== c.peerPskT) {
      c.peerPskT = seen
      state._mut++
      pskTagCheck(peer)
    }
  }
  const ack = xGet(ext, X_ACK)
  if (ack) handleAck(peer, ack)
  const mids = xGet(ext, X_MIDACK) ?? new Uint8Array()
  for (let at = 0; at + 8 <= mids.length; at += 8) midAcked(peer, hex(mids.subarray(at, at + 8)))
}

function handleAck(peer: PeerKey, body: Uint8Array): void {
  const c = state.contacts[peer]
  const ack = readAck(body)
  const sid = sidOf(peer)
  if (!c || !ack || !sid || hex(ack.sid) !== sid) return
  if (ack.retired) deadAdd(peer, hex(ack.retired))
  if (ack.n > leftCount(peer)) {
    // A word without proof, and it holds up every group: said each hour, nobody could ever send its speaker away.
    const isBelieved = !c.unknown && since(c.twAt ?? 0) > span(DAY_MS)
    tripwire(peer)
    if (isBelieved) neighbours.recordPutBack()
    return
  }

  // The peer reports its latest skipped range and the total: a larger total means that a report was lost on the way.
  const skipped = c.skS?.s === sid ? c.skS : (c.skS = { s: sid, r: [], t: 0 })
  const [start, length] = ack.skip
  if (length && !skipped.r.some(([from]) => from === start)) {
    skipped.r = [...skipped.r, [start, length] as [number, number]].slice(-SKIP_RANGES)
    skipped.t += length
  }
  const missed = ack.skipped > skipped.t
  const lost = (r: number): boolean => skipped.r.some(([from, count]) => r >= from && r < from + count)
  const inBits = (r: number): boolean => r > ack.n && r - ack.n - 1 < 32 && !!(ack.bits & (1 << (r - ack.n - 1)))
  const got = (r: number): boolean => (r < ack.n && !lost(r) && !missed) || inBits(r)

  let changed = false
  const again: Message[] = []
  eachMine(c, (m) => {
    const counter = counterOf(peer, m)
    if (counter === undefined || m.st === 2) return
    const r = counter - 1
    if (r < 0 ? ack.initialOpened : got(r)) {
      m.st = 2
      changed = true
    } else if (r >= 0 && r < ack.n && !inBits(r) && (lost(r) || missed) && isMid(m.mid) && m.text && !m.file) {
      const once = `${sid}:${counter}`
      if (m.rsd === once) return
      m.rsd = once
      again.push(m)
    }
  })
  if (missed) skipped.t = ack.skipped
  const controls = c.ctlU ?? []
  // Also what may have been lost with a report that did not come: deleting twice harms nothing.
  const vanished = controls.filter(({ s, n }) =>
    s === sid && n >= 0 && !inBits(n) && (lost(n) || (missed && n < ack.n)))
  if (controls.length) c.ctlU = controls.filter((sent) => !vanished.includes(sent) && !(sent.s === sid && got(sent.n)))
  for (const { p } of vanished) requeueControl(peer, p)
  copiesAcked(peer, c, sid, got, (n) => !inBits(n) && (lost(n) || (missed && n < ack.n)))
  if (again.length) {
    requeueMsgs(peer, again)
    flushOutboxSoon()
  }
  if (changed || again.length) repaintChat(peer)
}

/** A group's messages are one frame for each member: the group hears which of this member's never came. */
function copiesAcked(peer: PeerKey, c: Contact, sid: Hex, got: (n: number) => boolean, isLost: (n: number) => boolean): void {
  const copies = c.gmU
  if (!copies?.length) return
  const gone = copies.filter(({ s, n }) => s === sid && isLost(n))
  c.gmU = copies.filter((copy) => !gone.includes(copy) && !(copy.s === sid && got(copy.n)))
  if (gone.length) neighbours.groupCopiesLost(peer, gone.map(({ gm }) => gm))
}

/** How many frames of the session a relay may have seen: the peer cannot know more, unless an older record was put back here. */
function leftCount(peer: PeerKey): number {
  const queue = state.outFrames[peer] ?? []
  const at = queue.findIndex(neverLeft)
  return (state.sendCtr[peer] ?? 0) - (at < 0 ? 0 : queue.length - at)
}

function midAcked(peer: PeerKey, mid: Hex): void {
  const c = state.contacts[peer]
  if (!c) return
  eachMine(c, (m) => {
    if (m.mid !== mid || m.st === 2) return
    m.st = 2
    // The copy that waits to be sent once more is not needed.
    delete m.pending
    delete m.failed
    state.outbox = state.outbox.filter((item) => item.key !== peer || item.ctrl || !itemHit(item)(m))
    state._mut++
    repaintChat(peer)
  })
}

// ── Texts seen before ────────────────────────────────────────────────────────────────────────────────────────────

const RXMID_CAP = 8192
const RXMID_AGE = 31 * DAY_MS
const MIDACK_CAP = 16

/** Tells the peer in one of the next frames that it need not send this text again. */
export function owesMidAck(peer: PeerKey, mid: Hex): void {
  const waiting = (state._midAck[peer] ??= [])
  if (!waiting.includes(mid)) waiting.push(mid)
  if (waiting.length > MIDACK_CAP) waiting.shift()
}

/** True for a resend of a text that was shown; it is acknowledged instead. An unseen id is noted. */
export function midDup(peer: PeerKey, mid: Hex): boolean {
  if (!isMid(mid)) return false
  const list = (state.rxMid[peer] ??= [])
  const index = (state._rxMidIdx[peer] ??= new Set(list.map(([known]) => known)))
  if (index.has(mid)) {
    owesMidAck(peer, mid)
    state.sxStats.dups++
    return true
  }
  list.push([mid, now()])
  index.add(mid)
  let old = Math.max(0, list.length - RXMID_CAP)
  while (list[old] && now() - list[old]![1] > RXMID_AGE) old++
  for (const [gone] of list.splice(0, old)) index.delete(gone)
  return false
}

/** The copy already shown answers to the resend's counter too, so that a later deletion finds it under either. */
export function midRebind(peer: PeerKey, mid: Hex, counter: number): void {
  const c = state.contacts[peer]
  if (!c) return
  for (const m of allMessages(c)) {
    if (m.who !== 'them' || m.mid !== mid) continue
    if (m.rctr !== counter) {
      if (m.rctr !== undefined) m.rctrs = [...(m.rctrs ?? []), m.rctr].slice(-4)
      m.rctr = counter
      state._mut++
    }
    return
  }
}
