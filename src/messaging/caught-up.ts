/** Whether the relays have answered for long enough that nothing of an absence is still to come. */
import { MINUTE_MS, now } from '../base/time.ts'

/** Longer pauses are an absence: what was laid meanwhile is older than it seems, and comes with the first answers. */
const PAUSE_MS = 10 * MINUTE_MS
const CATCH_UP_MS = MINUTE_MS
const FIRST_MS = 5000
const fetched = { since: Infinity, last: -Infinity }
export function noteAnswer(): void {
  const at = now()
  if (Math.abs(at - fetched.last) > PAUSE_MS) fetched.since = at
  fetched.last = at
}
/** Relays answer, and their first answers after an absence have been read: they say who has joined a group since, and who is gone. */
export const hasFirstAnswers = (): boolean => now() - fetched.since > FIRST_MS && Math.abs(now() - fetched.last) < MINUTE_MS

/** What arrives now was laid just now, whatever its sender's clock says. */
export const isCaughtUp = (): boolean => now() - fetched.since > CATCH_UP_MS
