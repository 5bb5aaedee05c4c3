/** How long a name belongs to somebody. All times are Unix seconds. */

const DAY = 86_400
const LEASE = 365 * DAY
const GRACE = 60 * DAY
/** It leads nowhere and nobody can take it: whoever came back late still sees what they lost. */
const LAPSED = 30 * DAY
const RENEWAL = 60 * DAY

/** `lease`: it works. `grace`: it works and must be renewed. `lapsed`: it leads nowhere. `free`: whoever claims it gets it. */
export type Standing = 'lease' | 'grace' | 'lapsed' | 'free'

export function standingOf(leaseUntil: number, at: number): Standing {
  if (at < leaseUntil) return 'lease'
  if (at < leaseUntil + GRACE) return 'grace'
  return at < releaseAt(leaseUntil) ? 'lapsed' : 'free'
}

export const releaseAt = (leaseUntil: number): number => leaseUntil + GRACE + LAPSED
export const firstLease = (at: number): number => at + LEASE
export const renewedLease = (leaseUntil: number): number => leaseUntil + LEASE
export const renewableFrom = (leaseUntil: number): number => leaseUntil - RENEWAL
export const canRenew = (leaseUntil: number, at: number): boolean => at >= renewableFrom(leaseUntil) && at < leaseUntil + GRACE
