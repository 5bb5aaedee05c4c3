/**
 * The pool's heartbeat. Every change of a channel comes by here: the one connection status is painted, the clocks of the
 * fallbacks are kept, and every channel is closed or opened as it now may be. Each step is safe to repeat.
 */
import { messageOf } from '../base/errors.ts'
import { span } from '../base/time.ts'
import { t } from '../base/text.ts'
import { probeRelayRanks, relayProbeAt } from './cap.ts'
import { applyGate, capParked, relayProbing } from './gate.ts'
import { callHolds } from './holds.ts'
import { ports } from './ports.ts'
import { capOn, clearNetRelays } from './ranking.ts'
import { ownRelays, relays, relayUp } from './relays.ts'
import { ACTIVE_RELAY_CAP } from './select.ts'
import { netTransport, shellEngine } from './shell.ts'
import { isParked } from './transport.ts'
import type { RelayEntry } from './types.ts'
import { elapsed, world, type Timer } from './world.ts'

const EARLY_PROBE_GAP_MS = 30_000

/** Since when no relay at all, and since when one of the person's own, holds a session; 0 for neither. */
export const outage = { poolDownSince: 0, ownUpSince: 0 }

let updating = false
let missed = false

export function updateStatus(): void {
  // What the policy closes and opens reports back here at once.
  if (updating) {
    missed = true
    return
  }
  updating = true
  try {
    noteOutage()
    paintStatus()
    guarded(ports.features.netChanged)
    guarded(() => void applyTransportPolicy())
    guarded(probeEarly)
  } finally {
    updating = false
  }
  if (missed) {
    missed = false
    world.after(0, updateStatus)
  }
}

function guarded(step: () => void): void {
  try {
    step()
  } catch (error) {
    console.warn('Zelna: pool status:', messageOf(error))
  }
}

function noteOutage(): void {
  const now = world.now()
  // Never ahead: the clock may have been set back.
  outage.poolDownSince = relays.some(relayUp) ? 0 : Math.min(outage.poolDownSince || now, now)
  outage.ownUpSince = ownRelays().some(relayUp) ? Math.min(outage.ownUpSince || now, now) : 0
}

/** Whether a relay answers requests for mail: a line that only says hello brings nobody a text. */
export function noteMail(relay: RelayEntry, isAnswered: boolean): void {
  if (!relay.mute === isAnswered) return
  relay.mute = !isAnswered
  updateStatus()
}

/** Relays that the cap holds closed are idle, not down: they don't count. */
export function poolCounts(): { up: number; total: number } {
  const counted = relays.filter((relay) => !capParked(relay) || callHolds(relay, relay.anonCh)).length
  return { up: relays.filter((relay) => relayUp(relay) && !relay.mute).length, total: counted || relays.length }
}

function paintStatus(): void {
  const { setStatus, znsStatusClickable, netSummary } = ports.status
  const { up, total } = poolCounts()
  const hint = up === 0 ? shellEngine()?.errorHint() ?? 0 : 0
  const yggOnly = netTransport() === 'ygg-only'
  const text = up > 0 ? (ports.messaging.olderMailWaits() ? t('status.receiving') : t('status.online', { up, total }))
    : yggOnly ? t('status.noLinkYggOnly')
      : relays.length === 0 ? t('status.noServers')
        : t(hint === 3 ? 'status.noLinkProxy' : hint === 9 ? 'status.noLinkUnreach' : 'status.noLink')
  guarded(() => setStatus(up > 0, text))
  guarded(() => znsStatusClickable(hint !== 0 && !yggOnly))
  guarded(() => netSummary(`${up}/${total}`))
}

/** All plain relays down: the parked ones are tried now, not at the next ten-minute probe. */
function probeEarly(): void {
  if (!capOn() || relayProbing || elapsed(relayProbeAt) <= span(EARLY_PROBE_GAP_MS)) return
  const plain = clearNetRelays()
  if (plain.length > ACTIVE_RELAY_CAP && !plain.some(relayUp) && !plain.every(isParked)) void probeRelayRanks()
}

// ── The transport policy, applied ────────────────────────────────────────────────────────────────────────────────

let policyTimer: Timer = null
/** When the policy looks again by itself; 0 for never. */
export let policyDue = 0

/** Closes and opens channels as they may be now, and looks again when that may change by itself. Gives what it dialled. */
export function applyTransportPolicy(order?: readonly RelayEntry[]): Promise<void>[] {
  const { dials, due } = applyGate(order)
  armPolicy(due, world.now())
  return dials
}

function armPolicy(due: number, now: number): void {
  if (due === policyDue) return
  world.cancel(policyTimer)
  policyDue = due
  policyTimer = due === 0 ? null : world.after(Math.max(100, due - now + 50), () => {
    policyDue = 0
    updateStatus()
  })
}
