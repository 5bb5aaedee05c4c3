/** Which relays of one group are worth a socket: a decision on plain rows, so that every rule can be read in a table. */

/**
 * Most relays that hold sockets at once. Relays pass deposits on to each other, so a few of them reach everybody. A deposit goes to as
 * many (`K_DEPOSIT` in deposits.ts).
 */
export const ACTIVE_RELAY_CAP = 3
/** Quicker relays of different operators that must carry what a slow one carries, before it is cut. */
export const RELAY_FAST_MIN = 2
const RTT_CUT_MS = 300
/** A slow relay returns only when it is clearly below the cutoff, or it would come and go. */
const RTT_HYST_MS = 50

export interface RelayRankRow {
  url: string
  /** Round-trip estimate in ms, infinite when unmeasured. */
  est: number
  /** Measurements behind it. */
  n: number
  /** Held a session in the last run. */
  good: boolean
  up: boolean
  /** Bit 0 and 1: serves the first and the second version of the name service. */
  caps: number
  /** Who runs it. */
  op: string
  /** The name service needs this very relay now. */
  need: boolean
}

export interface Selection {
  active: string[]
  cut: string[]
}

/** The lower middle for an even count; infinite without samples. */
export function relayMedian(samples: readonly number[]): number {
  return [...samples].sort((a, b) => a - b)[(samples.length - 1) >> 1] ?? Infinity
}

/** Last run's good relays first, then the quickest; what is equal keeps its order. */
export function relayOrder<Row extends Pick<RelayRankRow, 'good' | 'est'>>(rows: readonly Row[]): Row[] {
  return [...rows].sort((a, b) => Number(b.good) - Number(a.good) || (a.est === b.est ? 0 : a.est - b.est))
}

/** `slow` remembers between calls who is past the cutoff; `relative` measures against the best relay, not absolutely. */
export function relaySelect(
  rows: readonly RelayRankRow[], cap: number, relative: boolean, slow: Set<string>,
): Selection {
  for (const url of slow) if (!rows.some((row) => row.url === url)) slow.delete(url)
  const up = rows.filter((row) => row.up)
  const best = Math.min(...(up.length > 0 ? up : rows).map((row) => row.est))
  const cutoff = relative ? best + RTT_CUT_MS : RTT_CUT_MS

  for (const { url, est, n } of rows) {
    if (est === Infinity) slow.delete(url)
    else if (slow.has(url)) {
      if (est < cutoff - RTT_HYST_MS) slow.delete(url)
    } else if (est > cutoff && n >= 2) slow.add(url)
  }

  const fast = up.filter((row) => row.est <= cutoff && !slow.has(row.url))
  const replaced = (row: RelayRankRow) =>
    new Set(fast.filter((other) => (other.caps & row.caps) === row.caps).map((other) => other.op || other.url)).size
      >= RELAY_FAST_MIN
  const cut = rows.filter((row) => slow.has(row.url) && !row.need && replaced(row))
  const active = relayOrder(rows.filter((row) => !cut.includes(row))).slice(0, cap)
  return { active: active.map((row) => row.url), cut: cut.map((row) => row.url) }
}
