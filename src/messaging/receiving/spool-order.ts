/**
 * In which order spooled envelopes are opened. Relays hand out a window of frames in any order; opened in send order they
 * are shown in send order, and the ratchet never has to reach back further than it keeps keys.
 */
import { hex, readU32le, unhex } from '../../base/bytes.ts'
import { now, since } from '../../base/time.ts'
import { env_peek } from '../../core/index.ts'
import { HOLD_HEX, HOLD_MS, HOLD_SPAN } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey, SpoolEntry } from '../../state/types.ts'
import { memory } from '../memory.ts'
import { sidOf, sxHold } from '../session/identity.ts'

export interface Ordered {
  entry: SpoolEntry
  /** Whose initial it is; absent for frames and for what does not open. */
  initialOf?: PeerKey
}

const isFrame = (entry: SpoolEntry): entry is SpoolEntry & { rk: PeerKey; rn: number } =>
  entry.rk !== undefined && entry.rn !== undefined

/**
 * Initials first, each sender's oldest first; then each peer's frames by counter. A peer's new initial comes behind its
 * frames of the session held.
 */
export function inSendOrder(entries: readonly SpoolEntry[]): Ordered[] {
  const frames = entries.filter(isFrame).sort((a, b) => (a.rk < b.rk ? -1 : a.rk > b.rk ? 1 : a.rn - b.rn))
  const lastOf = new Map<PeerKey, SpoolEntry>()
  for (const entry of frames) if (!entry.sd || entry.sd === sidOf(entry.rk)) lastOf.set(entry.rk, entry)

  const first: Ordered[] = []
  const behind = new Map<SpoolEntry, Ordered[]>()
  const others = entries.filter((entry) => !isFrame(entry)).map((entry) => ({ entry, initial: initialIn(entry) }))
  for (const { entry, initial } of others.sort((a, b) => (a.initial?.ep ?? 0) - (b.initial?.ep ?? 0))) {
    const last = initial && !crossing(initial.peer) ? lastOf.get(initial.peer) : undefined
    const ordered = { entry, ...(initial && { initialOf: initial.peer }) }
    if (last) behind.set(last, [...(behind.get(last) ?? []), ordered])
    else first.push(ordered)
  }
  // Adopting the new initial first would orphan the frames sealed before it.
  return [...first, ...frames.flatMap((entry) => [{ entry }, ...(behind.get(entry) ?? [])])]
}

/** My own initiate to the peer is out: its initial must meet mine first. */
const crossing = (peer: PeerKey): boolean =>
  sxHold(peer) || state.pendingFirst[peer] !== undefined || state.pendingInit.has(peer)

interface Initial {
  peer: PeerKey
  /** Orders a sender's own initiates. */
  ep: number
}
const PEEKED_CAP = 512
const peeked = new Map<Hex, Initial | undefined>()

/** Each envelope is looked at once. */
function initialIn(entry: SpoolEntry): Initial | undefined {
  if (entry.rk !== undefined) return undefined
  if (!peeked.has(entry.id)) {
    if (peeked.size >= PEEKED_CAP) peeked.delete(peeked.keys().next().value!)
    peeked.set(entry.id, peekInitial(entry))
  }
  return peeked.get(entry.id)
}

function peekInitial(entry: SpoolEntry): Initial | undefined {
  try {
    const peek = env_peek(state.account!, unhex(entry.hex))
    try {
      if (peek.kind !== 'initial') return undefined
      return { peer: hex(peek.sender), ep: peek.rq.length === 37 ? readU32le(peek.rq, 33) : 0 }
    } finally {
      peek.free()
    }
  } catch {
    return undefined // Left where it is; opening it counts the loss.
  }
}

// ── Waiting for a missing frame ──────────────────────────────────────────────────────────────────────────────────

interface SpooledFrames {
  has(peer: PeerKey, counter: number): boolean
  hexLength: number
}

export function spooledFrames(entries: readonly SpoolEntry[]): SpooledFrames {
  const counters = new Set(entries.filter(isFrame).map((entry) => `${entry.rk}:${entry.rn}`))
  return {
    has: (peer, counter) => counters.has(`${peer}:${counter}`),
    hexLength: entries.reduce((sum, entry) => sum + entry.hex.length, 0),
  }
}

/** A frame above a gap waits a little for the lower ones: the sender deposits strictly in order, so they were sent. */
export function holdBack(entry: SpoolEntry, spooled: SpooledFrames): boolean {
  // Held envelopes ride every save: beyond some size nothing is held any more.
  if (!isFrame(entry) || (entry.sd && entry.sd !== sidOf(entry.rk)) || spooled.hexLength > HOLD_HEX) return false
  const { rk, rn } = entry
  const cursor = state.recvCursor[rk] ?? 0
  if (rn <= cursor || rn - cursor > HOLD_SPAN) return false
  let missed = memory.missSince.get(rk)
  if (!missed) memory.missSince.set(rk, missed = new Map())
  let hold = false
  for (let n = cursor; n < rn; n++) {
    if (state.recvDone[rk]?.includes(n) || memory.recvFail.get(rk)?.has(n) || spooled.has(rk, n)) continue
    // All missing counters are stamped in one pass: many lost ones delay the rest once, not once each.
    if (!missed.has(n)) missed.set(n, now())
    if (since(missed.get(n)!) < HOLD_MS) hold = true
  }
  return hold
}
