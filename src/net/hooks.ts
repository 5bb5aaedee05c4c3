/** For support: what the connection cap is doing, from the browser's console. Counters and relay addresses, nothing else. */
import { probeRelayRanks, relayProbeAt } from './cap.ts'
import { capParked, relayProbing } from './gate.ts'
import { isDirRelay } from './directory.ts'
import { capOn, clearNetCap, relayPlan, relayRow, yggReadyCount } from './ranking.ts'
import { relays } from './relays.ts'
import { ACTIVE_RELAY_CAP } from './select.ts'
import { isYggGroupRelay } from './transport.ts'

/** `__zelnaConnCap()` tells, `__zelnaConnCapProbe()` measures now. */
export function installNetHooks(scope: object = globalThis): void {
  Object.assign(scope, { __zelnaConnCap: connCap, __zelnaConnCapProbe: () => void probeRelayRanks() })
}

function connCap(): object | string {
  try {
    const { active, cut } = relayPlan()
    return {
      on: capOn(), cap: ACTIVE_RELAY_CAP, clearNetCap: clearNetCap(), yggUp: yggReadyCount(),
      probing: relayProbing, probeAt: relayProbeAt, active: [...active], cut: [...cut],
      relays: relays.map((relay) => {
        const { url, est, good } = relayRow(relay)
        return {
          url, est, good, ygg: isYggGroupRelay(relay), borrowed: isDirRelay(relay), capped: capParked(relay),
          ready: [relay.idCh.ready(), relay.anonCh.ready()], shut: [relay.idCh.manualClose, relay.anonCh.manualClose],
        }
      }),
    }
  } catch (error) {
    return String(error)
  }
}
