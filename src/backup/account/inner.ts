/** The account as it leaves this device: its record, and what of it must not travel. */
import { now } from '../../base/time.ts'
import { controlItem, isHeededOnce, pushSeedHist, sessionSeedHex, sidOf } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, OutboxItem, PeerKey, SelfHeal } from '../../state/types.ts'
import { stateToInner } from '../../vault/index.ts'

/** Ratchets and counters: two devices that seal with the same ones would use a key twice. */
const LIVE = [
  'sessions', 'sendCtr', 'recvCursor', 'recvDone', 'stuckSince', 'outFrames', 'pendingInit', 'pendingFirst', 'lastReadSent',
] as const

interface Inner extends Record<string, unknown> {
  contacts?: Record<PeerKey, SelfHeal>
  outbox?: OutboxItem[]
  seedHist?: Record<PeerKey, Hex[]>
  nsv?: { nsWallet2?: { x?: unknown; away?: { x?: unknown } } | null }
}

/**
 * `optical`: the other device goes on with the very same sessions, so this one must stop in the same moment. A file carries
 * none: it may be old, and its account may run on elsewhere.
 */
export function exportInner(optical: boolean): string {
  const inner = JSON.parse(stateToInner()) as Inner
  inner['selfStatus'] = state.selfStatus
  // The history of payments stays on the device that made them.
  const wallet = inner.nsv?.nsWallet2
  for (const one of [wallet, wallet?.away]) if (one && typeof one === 'object') delete one.x
  if (!optical) leaveSessions(inner)
  return JSON.stringify(inner)
}

/**
 * What was sealed for a friend and has not left stays behind with the session. Texts and files say by themselves that they are on
 * their way; a group's copies and deletions go to those that wait for a word, or nobody would send them again. What clears or deletes a
 * chat is never sent twice on a word: it waits anew, ahead of all that was said since. Both devices may ask, and the friend's heeds one.
 */
function keepSealed(inner: Inner): void {
  for (const [peer, frames] of Object.entries(state.outFrames)) {
    const c = inner.contacts?.[peer]
    if (!c) continue
    const s = sidOf(peer) ?? ''
    const copies = frames.flatMap(({ gm, n = -1, t = now() }) => (gm ? [{ gm, n, s, t }] : []))
    const controls = frames.flatMap(({ cf: p, n = -1, t = now() }) => (p ? [{ p, n, s, t }] : []))
    if (copies.length) c.gmU = [...c.gmU ?? [], ...copies]
    if (controls.length) c.ctlU = [...c.ctlU ?? [], ...controls]
    const clearings = controls.filter(({ p }) => isHeededOnce(p)).map(({ p, t }) => ({ ...controlItem(peer, p), ts: t }))
    inner.outbox = [...clearings, ...(inner.outbox ?? []).filter((item) => !clearings.some(({ key, p }) => item.key === key && item.p === p))]
  }
}

/** Their seeds stay: a first text that somebody repeats must not bring one of them back. */
function leaveSessions(inner: Inner): void {
  keepSealed(inner)
  const seeds = (inner.seedHist ??= {})
  for (const [peer, session] of Object.entries(state.sessions)) pushSeedHist(peer, sessionSeedHex(session), seeds)
  for (const field of LIVE) delete inner[field]
}
