/**
 * No time travels with a text: it bears the minute of its arrival. After an absence that may be days off, and the chat says so above
 * what came then.
 */
import { HOUR_MS, MINUTE_MS, now, since } from '../../base/time.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { isReadUp } from '../absence.ts'

/** So long after a return everything counts as having waited: with many chats it comes in by and by. */
const CATCH_UP_MS = 10 * MINUTE_MS

let backAt = -Infinity

/** Before relays are asked for mail. */
export function noteReturn(awayMs: number): void {
  if (awayMs > HOUR_MS) backAt = now()
}

/** `chat`: what stands around it there. */
export function markWaited(m: Message | undefined, peer: PeerKey, chat: readonly Message[]): void {
  if (!m || (m.who !== 'them' && m.outcome !== 'missed') || since(backAt) >= CATCH_UP_MS) return
  // In a talk that goes on since the return, what comes was written now.
  const isTalk = isReadUp(peer) && chat.some(({ who, ts }) => who === 'me' && ts >= backAt)
  if (!isTalk) m.waited = true
}
