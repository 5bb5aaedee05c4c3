import { Budget, DayBudget } from './budget.ts'
import type { Limits } from './config.ts'
import type { Good, Share } from './prices.ts'

const MINUTE_S = 60
const HOUR_S = 3600

interface Network extends Share {
  connections: number
  isRested(): boolean
}

/**
 * All that a relay ever keeps under a network address: how much of each good it has left, for an hour at most (for reads of
 * files until midnight), and nothing of what was asked.
 */
export class Addresses {
  private readonly seen = new Map<string, Network>()

  /** What an address takes, it takes from the whole relay as well. */
  constructor(private readonly limits: Limits, private readonly clock: () => number, private readonly relay: Share) {}

  /** Nothing when the address has its share of connections already. */
  enter(address: string | undefined): (Share & { leave(): void }) | undefined {
    // Of a local connection nothing is known: it may be a test, or a proxy that speaks for everybody.
    if (address === undefined) return { takes: this.relay.takes, leave: () => {} }
    const name = networkOf(address)
    const network = this.seen.get(name) ?? this.newNetwork()
    this.seen.set(name, network)
    if (network.connections >= this.limits.connectionsPerAddress || !network.takes('handshake', 1)) return undefined
    network.connections++
    return { takes: network.takes, leave: () => void network.connections-- }
  }

  forget(): void {
    for (const [name, network] of this.seen) if (!network.connections && network.isRested()) this.seen.delete(name)
  }

  private newNetwork(): Network {
    const budget = (amount: number, seconds: number) => new Budget(amount / seconds, this.clock, amount)
    const { handshakesPerMinute, signatureChecksPerMinute, soughtBoxesPerMinute, bundleFetchesPerHour, bytesPerHour, readBytesPerDay } = this.limits
    const stored = budget(bytesPerHour, HOUR_S)
    const left: Partial<Record<Good, Pick<Budget, 'take' | 'isFull'>>> = {
      'handshake': budget(handshakesPerMinute, MINUTE_S),
      'signature check': budget(signatureChecksPerMinute, MINUTE_S),
      'bundle': budget(bundleFetchesPerHour, HOUR_S),
      'stored byte': stored,
      'file byte': stored,
      'read byte': new DayBudget(readBytesPerDay, this.clock),
      'sought box': budget(soughtBoxesPerMinute, MINUTE_S),
    }
    return {
      connections: 0,
      takes: (good, amount) => (left[good]?.take(amount) ?? true) && this.relay.takes(good, amount),
      isRested: () => Object.values(left).every((budget) => budget.isFull),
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
