import { abandonAllSessions, neighbours, queueReinitAll, resetCounters } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'

/**
 * An old copy of the record is the live one now, or a copy of an account that runs on elsewhere. Nothing may be sealed with
 * what it holds; whoever was talked with gets a new session, and groups get to know what they missed. `src/app/joints.ts` lists who else hears of it.
 */
export function recordPutBack(): void {
  // Files come without sessions, and texts that rode on them would wait for ever.
  const sessionless = Object.keys(state.seedHist).filter((key) => state.contacts[key] && !state.sessions[key])
  abandonAllSessions()
  sessionless.forEach(resetCounters)
  queueReinitAll()
  neighbours.recordPutBack()
}
