/** Bounded lists with their indexes, and the owner tags of cached first contacts. */
import { state } from './state.ts'
import type { OutboxItem, PeerKey, PendingFirst } from './types.ts'

export const SEEN_CAP = 4096
export const SEEN_INIT_CAP = 512

function pushBounded(list: string[], index: Set<string>, id: string, cap: number): void {
  if (index.has(id)) return
  list.push(id)
  index.add(id)
  while (list.length > cap) index.delete(list.shift()!)
}

/** Processed envelopes: what one relay delivered, another must not deliver again. */
export function pushSeen(id: string): void {
  pushBounded(state.seen, state.seenSet, id, SEEN_CAP)
}

/** Processed initials: a replay must never re-establish or rewind a session. Also requests to delete a chat, which are heeded once. */
export function pushSeenInit(id: string): void {
  pushBounded(state.seenInit, state.seenInitSet, id, SEEN_INIT_CAP)
}

export function pfObj(peer: PeerKey): Exclude<PendingFirst, string> | undefined {
  const entry = state.pendingFirst[peer]
  return typeof entry === 'object' ? entry : undefined
}

export function pfReq(peer: PeerKey): string | undefined {
  const entry = state.pendingFirst[peer]
  return typeof entry === 'object' ? entry.req : entry
}

/** Whose initial it is: the control kind comes before the id, the id before the timestamp. */
export function pfTag(item: OutboxItem): string {
  if (item.ctrl) return `c:${item.ctrl}`
  return item.id ? `i:${item.id}` : `t:${item.ts}`
}

export function pfMine(item: OutboxItem): boolean {
  const entry = pfObj(item.key)
  return !entry || !entry.own || entry.own === pfTag(item)
}

export function pfSent(peer: PeerKey): boolean {
  return !!pfObj(peer)?.sent
}

export function pfLiveTag(): string {
  return `live:${++state._pfSeq}`
}

/** Drops sent initials that no waiting item owns: their bytes are on a relay, nothing is lost. */
export function pfGc(): void {
  for (const peer of Object.keys(state.pendingFirst)) {
    const entry = pfObj(peer)
    if (!entry?.sent) continue
    if (state.outbox.some((item) => item.key === peer && pfTag(item) === entry.own)) continue
    delete state.pendingFirst[peer]
    state._mut++
  }
}
