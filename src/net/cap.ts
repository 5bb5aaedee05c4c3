/**
 * Few sockets for many relays: the plan's relays stay open, the others rest, and every ten minutes a probe opens them all
 * for a moment to see whether the plan still holds.
 */
import { messageOf } from '../base/errors.ts'
import { span } from '../base/time.ts'
import { applyGate, capParked, relayProbing, setProbing } from './gate.ts'
import { noteRelayPing, relayGoodSave, relayNotGood, saveRelayPings } from './history.ts'
import { capOn, measureRelayPing, noteRelayNeed, relayRanked } from './ranking.ts'
import { relays, relayUp } from './relays.ts'
import { isParked, isYggGroupRelay } from './transport.ts'
import { below, rest, shuffled, within, world, type Timer } from './world.ts'

const REPROBE_MS = 600_000
const FIRST_PROBE_MS = 45_000
/** How long parked relays get to come up; the overlay dials slowly. */
const SETTLE_MS = 9000
const SETTLE_YGG_MS = 20_000
const PROBE_GAP_MS = 1500

export let relayProbeAt = 0
let stopProbing = (): void => {}

/** The name service needs this relay for a while: being slow is no reason to close it. */
export function needRelay(key: string): void {
  noteRelayNeed(key)
  applyGate()
}

/** Measures every ranked relay, the parked ones too, one at a time and at random moments, and ranks them anew. */
export async function probeRelayRanks(): Promise<void> {
  if (!capOn() || relayProbing) return
  // What the policy holds back is not dialled either: no packet leaves for it.
  const probed = relays.filter((relay) => relay.url && !isParked(relay) && relayRanked(relay))
  if (probed.length === 0) return
  const resting = probed.filter((relay) => capParked(relay) && !relay.idCh.ready())
  relayProbeAt = world.now()
  setProbing(true)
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
    setProbing(false)
    applyGate()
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
