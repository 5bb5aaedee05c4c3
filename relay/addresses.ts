import { Budget } from './budget.ts'
import type { Limits } from './config.ts'

const MINUTE = 60_000
const HOUR = 3_600_000

/** What one address has used up lately. Forgotten as soon as it has its full share again and no connection. */
export interface Visitor {
  mayFetchBundle(): boolean
  leave(): void
}

interface Counts {
  connections: number
  handshakes: Budget
  bundleFetches: Budget
}

/**
 * Shares per network address. This is all a relay ever keeps under an address: two counters, for an hour at most, and
 * nothing of what was asked.
 */
export class Addresses {
  private readonly seen = new Map<string, Counts>()

  constructor(private readonly limits: Limits, private readonly clock: () => number) {}

  /** Nothing when the address has its share already. Without an address (a local proxy, a test) there is no limit. */
  enter(address: string | undefined): Visitor | undefined {
    if (address === undefined) return { mayFetchBundle: () => true, leave: () => {} }
    const network = networkOf(address)
    const counts = this.seen.get(network) ?? {
      connections: 0,
      handshakes: new Budget(this.limits.handshakesPerMinute / (MINUTE / 1000), this.clock, this.limits.handshakesPerMinute),
      bundleFetches: new Budget(this.limits.bundleFetchesPerHour / (HOUR / 1000), this.clock, this.limits.bundleFetchesPerHour),
    }
    this.seen.set(network, counts)
    if (counts.connections >= this.limits.connectionsPerAddress || !counts.handshakes.take()) return undefined
    counts.connections++
    return { mayFetchBundle: () => counts.bundleFetches.take(), leave: () => void counts.connections-- }
  }

  forget(): void {
    for (const [network, { connections, handshakes, bundleFetches }] of this.seen) {
      if (!connections && handshakes.isFull && bundleFetches.isFull) this.seen.delete(network)
    }
  }
}

/** One subscriber holds a whole /64 of IPv6 addresses. */
function networkOf(address: string): string {
  const plain = address.replace(/^::ffff:(?=[\d.]+$)/, '')
  if (!plain.includes(':')) return plain
  const [head = '', tail] = plain.replace(/%.*$/, '').split('::')
  const groups = head ? head.split(':') : []
  const rest = tail ? tail.split(':') : []
  if (tail !== undefined) groups.push(...Array<string>(Math.max(0, 8 - groups.length - rest.length)).fill('0'), ...rest)
  return groups.slice(0, 4).map((group) => group.replace(/^0+(?=.)/, '')).join(':')
}
