/** A live call may ride a relay's anonymous channel: that channel stays open against every parking rule. */
import { netTransport } from './shell.ts'
import { isYggGroupRelay } from './transport.ts'
import type { RelayChannel, RelayEntry } from './types.ts'

export interface CallRung {
  /** The channel the rung's media slot rides. */
  base: RelayChannel | null
  relay: RelayEntry | null
}

/** Filled and emptied by the calls, which ask for a status update when a rung has gone. */
export const _callHeld = new Set<CallRung>()

export function callHolds(relay: RelayEntry | null | undefined, channel: RelayChannel | null | undefined): boolean {
  if (_callHeld.size === 0 || !relay || !channel || channel !== relay.anonCh) return false
  if (netTransport() === 'ygg-only' && !isYggGroupRelay(relay)) return false
  return [..._callHeld].some((rung) => rung.base === channel)
}
