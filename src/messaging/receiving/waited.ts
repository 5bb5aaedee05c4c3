/**
 * No time travels with a text: it bears the minute of its arrival. After an absence that may be days off, and the chat says so above
 * what came then.
 */
import { HOUR_MS, MINUTE_MS, now, since } from '../../base/time.ts'
import type { Message } from '../../state/types.ts'

/** So long after a return everything counts as having waited: with many chats it comes in by and by. */
const CATCH_UP_MS = 10 * MINUTE_MS

let backAt = -Infinity

/** Before relays are asked for mail. */
export function noteReturn(awayMs: number): void {
  if (awayMs > HOUR_MS) backAt = now()
}

export function markWaited(m: Message | undefined): void {
  if (m?.who === 'them' && since(backAt) < CATCH_UP_MS) m.waited = true
}
