/** Sessions heal by themselves, but not without end: automatic initiates share one budget per contact and one for all. */
import { sxT } from '../../base/faults.ts'
import { DAY_MS, now, since, span } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'

export const RK_GAP = 600_000
export const RK_PEER_DAY = 3
const RK_ALL_DAY = 30
/** Of these for whoever is only silent, and most likely asleep: a session that is known to be broken must not wait until tomorrow. */
const RK_GUESS_DAY = 20

/** Times of the last 24 hours. */
const ofToday = (times: readonly number[] | undefined): number[] => (times ?? []).filter((at) => since(at) < span(DAY_MS))

export function rkToday(c: Contact): number {
  c.rkAt = ofToday(c.rkAt)
  return c.rkAt.length
}

export function rkOk(c: Contact, isGuess = false): boolean {
  state.rkLog = ofToday(state.rkLog)
  return rkToday(c) < sxT('rkPeerDay', RK_PEER_DAY) && state.rkLog.length < sxT('rkAllDay', isGuess ? RK_GUESS_DAY : RK_ALL_DAY)
    && since(c.rkAt!.at(-1) ?? 0) >= sxT('rkGap', span(RK_GAP))
}

export function rkSpend(c: Contact): void {
  const t = now()
  c.rkAt = [...(c.rkAt ?? []), t]
  state.rkLog.push(t)
}
