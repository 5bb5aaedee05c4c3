/** A bubble never claims more than is true: it settles when its frame lies on a relay quorum. */
import { markDirty } from '../../base/screens.ts'
import { now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { Message, OutboxItem, PeerKey, ResendRecord } from '../../state/types.ts'
import { markLeft, markSent, markStopped, noteWhole } from '../../store/index.ts'
import { memory } from '../memory.ts'
import { pskMisMark } from '../payload/psk-tag.ts'
import { findMessage, itemHit, repaintChat, rsHit } from '../session/bubbles.ts'
import { isMid } from '../session/mids.ts'

/** The padlock shows what the peer received, not what was expected when the text was typed. */
export function markWrapped(key: PeerKey, m: Message, wrapped: boolean | undefined): void {
  if (wrapped) m.psk = true
  else if (wrapped === false) delete m.psk
  const c = state.contacts[key]
  if (c) pskMisMark(c, m, wrapped === true)
}

/** The bot can see the text from this moment; a long silence after it means that the bot restarted. */
export function awaitBot(key: PeerKey): void {
  if (state.contacts[key]?.bot && !memory.botSentAt.has(key)) memory.botSentAt.set(key, now())
}

export function settleTextDeposit(key: PeerKey, rs: ResendRecord): void {
  const c = state.contacts[key]
  const m = c && findMessage(c, rsHit(rs))
  if (!m) return
  markSent(m, m.sctr ?? rs.n + 1)
  if (isMid(rs.mid)) m.mid = rs.mid
  awaitBot(key)
  markWrapped(key, m, rs.w)
  repaintChat(key)
  markDirty('contacts')
}

/** All of its relays have it. */
export function settleWhole(key: PeerKey, rs: ResendRecord): void {
  const c = state.contacts[key]
  const m = c && findMessage(c, rsHit(rs))
  if (!m || m.st !== 1 || m.sctr !== rs.n + 1) return
  noteWhole(m)
  state._mut++
}

export function settleFileDeposit(key: PeerKey): void {
  repaintChat(key)
}

/** The pending bubble of an outbox text. */
export function pendingOf(item: OutboxItem): Message | undefined {
  const c = state.contacts[item.key]
  const hit = itemHit(item)
  return c && findMessage(c, (m) => !!m.pending && hit(m))
}

/** An outbox text was delivered. `wrapped` and `sctr` as far as they are known. */
export function clearPending(item: OutboxItem, wrapped?: boolean, sctr?: number): void {
  const m = pendingOf(item)
  if (!m) return
  if (sctr === undefined) markLeft(m)
  else markSent(m, sctr)
  state._mut++
  if (isMid(item.mid)) m.mid = item.mid
  markWrapped(item.key, m, wrapped)
}

/** It never left and will not by itself: the bubble says so and offers a retry. */
export function failPending(item: OutboxItem): void {
  const m = pendingOf(item)
  if (!m) return
  markStopped(m)
  state._mut++
}
