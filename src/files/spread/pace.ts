/**
 * How many pieces are asked for at once. They share their connections with the chat, and an answer that is too late cuts one off:
 * so their number follows what the line bears, for all blobs together and for each relay.
 */
import { bearsFile, type RelayEntry } from '../../net/index.ts'

/** All of the client. */
export const PTX_INFLIGHT = 6
const PTX_PER_RELAY = 3
/** Between two requests to one relay: it answers sixty a second, and the chat wants its part. */
const PTX_GAP = 50
const PTX_GAP_MAX = 500
/** After "busy". */
const PTX_BACKOFF_MS = 1500
const PTX_SLOW_MS = 3000
const PTX_FAST_MS = 1500
const PTX_TARGET_MS = 1000
/** A piece that takes so long is asked of one more relay. */
const PTX_HEDGE_MS = 4000

/** Never steps back. */
export const ptxNow = (): number => performance.now()

/** One request under way. */
export interface Attempt {
  relay: RelayEntry
  since: number
}

interface Lane {
  flying: Set<Attempt>
  cap: number
  gapMs: number
  nextAt: number
  restsUntil: number
}
const lanes = new WeakMap<RelayEntry, Lane>()

function laneOf(relay: RelayEntry): Lane {
  const lane = lanes.get(relay) ?? { flying: new Set(), cap: 2, gapMs: PTX_GAP, nextAt: 0, restsUntil: 0 }
  lanes.set(relay, lane)
  return lane
}

/** For the diagnosis. */
export const laneIn = (relay: RelayEntry): Lane | undefined => lanes.get(relay)

export const line = { flying: 0, window: 2, cutAt: 0, latencyMs: 0, bestMs: 0 }

export const hasRoom = (): boolean => line.flying < line.window

/** After a rest the line may be another one. */
export function beginAnew(): void {
  if (!line.flying) Object.assign(line, { window: 2, bestMs: 0 })
}

export const stuckAfterMs = (): number => Math.max(PTX_HEDGE_MS, 4 * line.latencyMs)

/** The least busy of those that may be asked now. Else `wake` hears when the first one may. */
export function leastBusy(relays: readonly RelayEntry[], t: number, wake: (at: number) => void): RelayEntry | undefined {
  let best: { relay: RelayEntry; load: number } | undefined
  for (const relay of relays) {
    const { flying, cap, nextAt, restsUntil } = laneOf(relay)
    if (flying.size >= cap || [...flying].some(({ since }) => t - since >= stuckAfterMs())) continue
    const from = Math.max(nextAt, restsUntil, bearsFile(relay) ? 0 : t + PTX_GAP)
    const load = flying.size / cap
    if (from > t) wake(from)
    else if (!best || load < best.load) best = { relay, load }
  }
  return best?.relay
}

export function setOut(relay: RelayEntry): Attempt {
  const attempt = { relay, since: ptxNow() }
  const lane = laneOf(relay)
  lane.flying.add(attempt)
  lane.nextAt = attempt.since + lane.gapMs
  line.flying++
  return attempt
}

/** What came back: a piece, "not here", "busy", nothing in time, or a broken connection. */
export type Echo = 'piece' | 'empty' | 'busy' | 'late' | 'broken'
/** How often each came since the page began; and how many pieces were asked of a second relay, or came and were none. */
export const echoes = { piece: 0, empty: 0, busy: 0, late: 0, broken: 0, second: 0, invalid: 0 }

export function cameBack(attempt: Attempt, echo: Echo): void {
  const t = ptxNow()
  const lane = laneOf(attempt.relay)
  lane.flying.delete(attempt)
  line.flying--
  echoes[echo]++
  if (echo === 'late') return slowDown(lane, t)
  if (echo === 'broken') return void (lane.cap = 1)
  if (echo === 'busy') {
    Object.assign(lane, { cap: 1, restsUntil: t + PTX_BACKOFF_MS, gapMs: Math.min(PTX_GAP_MAX, 2 * lane.gapMs) })
    return
  }
  learn(lane, t - attempt.since, t, echo === 'piece')
  lane.gapMs = Math.max(PTX_GAP, lane.gapMs - 10)
}

function learn(lane: Lane, tookMs: number, t: number, isPiece: boolean): void {
  // An empty answer is small and quick, and says nothing of the line.
  if (isPiece) {
    line.latencyMs = line.latencyMs ? Math.round(0.8 * line.latencyMs + 0.2 * tookMs) : tookMs
    line.bestMs = line.bestMs ? Math.min(line.bestMs, tookMs) : tookMs
  }
  const wantedMs = Math.min(PTX_FAST_MS, Math.max(PTX_TARGET_MS, 2 * line.bestMs + 100))
  if (tookMs > PTX_SLOW_MS) {
    slowDown(lane, t)
  } else if (tookMs > wantedMs) {
    lane.cap = Math.max(1, lane.cap - 1)
    // One slow relay sheds its own load. All are asked for less only where the line itself is full.
    if (line.latencyMs > wantedMs && t - line.cutAt >= tookMs) {
      line.cutAt = t
      line.window = Math.max(1, Math.min(line.window, Math.floor((line.window * wantedMs) / line.latencyMs)))
    }
  } else if (isPiece && tookMs < 0.75 * wantedMs) {
    lane.cap = Math.min(PTX_PER_RELAY, lane.cap + 1)
    line.window = Math.min(PTX_INFLIGHT, line.window + 1)
  }
}

function slowDown(lane: Lane, t: number): void {
  lane.cap = 1
  if (t - line.cutAt < PTX_SLOW_MS) return
  line.cutAt = t
  line.window = Math.max(1, Math.floor(line.window / 2))
}
