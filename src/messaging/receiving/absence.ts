/**
 * No time travels with a text: it bears the minute of its arrival. After an absence that may be days off, and the chat says so above
 * what came then.
 */
import { device } from '../../base/device.ts'
import { HOUR_MS, MINUTE_MS, now, since } from '../../base/time.ts'
import type { Message } from '../../state/types.ts'

const AWAKE_KEY = 'zelna_awake'
/** So long after a return everything counts as having waited: with many chats it comes in by and by. */
const CATCH_UP_MS = 10 * MINUTE_MS

let backAt = -Infinity

/** Before relays are asked for mail. */
export function noteAwake(): void {
  const last = Number(device.get(AWAKE_KEY))
  const asleep = last ? since(last) : 0
  // A clock that was set back tells of no absence.
  if (asleep !== Infinity && asleep > HOUR_MS) backAt = now()
  if (asleep > MINUTE_MS || !last) device.set(AWAKE_KEY, String(now()))
}

export function markWaited(m: Message | undefined): void {
  if (m?.who === 'them' && since(backAt) < CATCH_UP_MS) m.waited = true
}
