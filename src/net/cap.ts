/**
 * Few sockets for many relays: the plan's relays stay open, the others are parked, and every ten minutes a probe opens
 * them all for a moment to see whether the plan still holds.
 */
import { messageOf } from '../base/errors.ts'
import { span } from '../base/time.ts'
import { callHolds } from './holds.ts'
import { noteRelayPing, relayGoodSave, relayNotGood, saveRelayPings } from './history.ts'
import {
  capOn, clearNetCap, clearNetRelays, measureRelayPing, noteRelayNeed, relayPlan, relayRanked,
} from './ranking.ts'
import { ownRelays, relays, relayUp } from './relays.ts'
import { isParked, isYggGroupRelay } from './transport.ts'
import type { RelayChannel, RelayEntry } from './types.ts'
import { below, rest, shuffled, within, world, type Timer } from './world.ts'

const REPROBE_MS = 600_000
const FIRST_PROBE_MS = 45_000
/** How long parked relays get to come up; the overlay dials slowly. */
const SETTLE_MS = 9000
const SETTLE_YGG_MS = 20_000
const PROBE_GAP_MS = 1500

let applying = false
/** Open while relays are measured: the cap parks nobody meanwhile. */
export let relayProbing = false
export let relayProbeAt = 0
let stopProbing = (): void => {}

/** The cap keeps this relay closed: idle, not down. */
export function capParked(relay: RelayEntry): boolean {
  return capOn() && !relayProbing && relays.includes(relay) && !relayPlan().active.has(relay.url)
}

/** Parks and opens by the plan. Safe to call at any time; it converges. */
export function applyConnCap(): void {
  if (!capOn() || relayProbing || applying) return
  const { active } = relayPlan()
  const own = ownRelays()
  const capped = clearNetRelays().length > clearNetCap()
  if (!capped && !own.some((relay) => relay.capPark || !active.has(relay.url))) return
  applying = true
  try {
    for (const relay of own) {
      if (active.has(relay.url)) {
        if (isParked(relay)) continue
        const reopens = relay.capPark || (capped && !isYggGroupRelay(relay))
        relay.capPark = false
        if (reopens) for (const channel of [relay.idCh, relay.anonCh]) reopen(channel)
      } else {
        relay.capPark = true
        for (const channel of [relay.idCh, relay.anonCh]) {
          // A connect that landed after the parking is shut as well.
          if (!callHolds(relay, channel) && (!channel.manualClose || channel.ready())) channel.close()
        }
      }
    }
  } finally {
    applying = false
  }
}

/** Leaves alone what is up, on its way, or waiting out its back-off. */
function reopen(channel: RelayChannel): void {
  if (channel.manualClose) {
    channel.manualClose = false
    channel.retries = 0
  }
  if (!channel.ready() && !channel.connecting() && !channel.timer) void channel.dial()
}

/** The name service needs this relay for a while: being slow is no reason to close it. */
export function needRelay(key: string): void {
  noteRelayNeed(key)
  applyConnCap()
}

/** Measures every ranked relay, the parked ones too, one at a time and at random moments, and ranks them anew. */
export async function probeRelayRanks(): Promise<void> {
  if (!capOn() || relayProbing) return
  // What the policy holds back is not dialled either: no packet leaves for it.
  const probed = relays.filter((relay) => relay.url && !isParked(relay) && relayRanked(relay))
  if (probed.length === 0) return
  const resting = probed.filter((relay) => capParked(relay) && !relay.idCh.ready())
  relayProbeAt = world.now()
  relayProbing = true
  try {
    if (resting.length > 0) {
      const settle = resting.some(isYggGroupRelay) ? SETTLE_YGG_MS : SETTLE_MS
      await within(Promise.all(resting.map((relay) => relay.idCh.dial())), settle)
    }
    // Nobody learns when another is asked, so none can time a burst against a rival.
    for (const relay of shuffled(probed)) {
      if (!relay.idCh.ready()) continue
      await rest(below(PROBE_GAP_MS))
      noteRelayPing(relay.url, await measureRelayPing(relay))
    }
    if (probed.some(relayUp)) for (const relay of probed) if (!relayUp(relay)) relayNotGood(relay)
    saveRelayPings()
    relayGoodSave()
  } catch (error) {
    console.warn('Zelna: relay probe ended early:', messageOf(error))
  } finally {
    relayProbing = false
    applyConnCap()
  }
}

/** Called once at start; gives its end. The period does not depend on who looks at the page. */
export function startRelayProbe(): () => void {
  stopProbing()
  let timer: Timer
  let running = true
  const arm = (ms: number): void => {
    timer = world.after(ms, async () => {
      await probeRelayRanks()
      relayGoodSave()
      if (running) arm(span(REPROBE_MS))
    })
  }
  arm(span(FIRST_PROBE_MS))
  return stopProbing = () => {
    running = false
    world.cancel(timer)
  }
}
