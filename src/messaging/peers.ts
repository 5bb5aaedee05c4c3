/** Who counts as a stranger, and who has been talking lately. */
import { now } from '../base/time.ts'
import { HOT_MS } from '../net/index.ts'
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { memory } from './memory.ts'

export const markHot = (key: PeerKey): void => void (key && memory.hotUntil.set(key, now() + HOT_MS))
export const isHot = (key: PeerKey): boolean => (memory.hotUntil.get(key) ?? 0) > now()

/** Nobody the person accepted: no record, wrote first and waits, or blocked. */
export function stranger(key: PeerKey): boolean {
  const c = state.contacts[key]
  return !c || !!c.unknown || !!c.blocked
}
