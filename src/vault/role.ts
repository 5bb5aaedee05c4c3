/** Who may write. The lock itself and its hand-over are writer.ts; everybody below and beside saving only asks here. */
import { hex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { signal } from '../base/signal.ts'
import { now } from '../base/time.ts'
import { run } from '../state/run.ts'
import { keys } from './secrets.ts'
import { page } from './surroundings.ts'

/** Only without the lock facility: the writer's latest beat. */
export const TAB_ALIVE_KEY = 'zelna_liveness'
const TAB_STALE_MS = 6000

export const role = {
  /** Null: undecided, or the lock is not wanted. */
  _lockRole: null as 'leader' | 'secondary' | null,
}
/** A save found the role undecided: whoever keeps the lock asks for it. */
export const roleWanted = signal()

let tabId: string | undefined
export function myTabId(): string {
  if (!tabId) {
    try {
      tabId = hex(crypto.getRandomValues(new Uint8Array(8)))
    } catch {
      tabId = 't' + Math.random().toString(36).slice(2)
    }
  }
  return tabId
}

export function readLiveness(): { id: string; ts: number } | null {
  try {
    const { id, ts } = JSON.parse(device.get(TAB_ALIVE_KEY) ?? '') as { id: unknown; ts: unknown }
    return typeof id === 'string' && typeof ts === 'number' ? { id, ts } : null
  } catch {
    return null
  }
}

/** A read-only tab. While the role is undecided every tab is one: nothing is fetched, sealed or written by two. */
export function amSecondary(): boolean {
  if (!keys.vaultKey || run._wiped) return false
  if (page.locks) return run._stateLoaded && role._lockRole !== 'leader'
  const writer = readLiveness()
  // Either way: a clock that was set back must not keep every tab read-only for as long.
  return !!writer && writer.id !== myTabId() && Math.abs(now() - writer.ts) < TAB_STALE_MS
}
