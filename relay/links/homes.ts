/**
 * Which relays keep what: each box (a mailbox, a queue, a channel, an account) has three homes among all relays that are
 * linked, and its id says which. Every relay finds the same ones without asking, a relay that joins or leaves moves only its
 * own share, and with three relays or fewer each is a home of everything.
 */
import { bytesEq } from '../../src/base/bytes.ts'

const HOMES = 3

interface Relay {
  key: Uint8Array
  seed: number
}

export class Homes {
  private others: Relay[] = []
  private readonly own: Relay

  constructor(own: Uint8Array) {
    this.own = relay(own)
  }

  /** The keys of the other relays. */
  set(others: readonly Uint8Array[]): void {
    this.others = others.map(relay)
  }

  /** Every relay is a home of every box. */
  get isSmall(): boolean {
    return this.others.length < HOMES
  }

  /** The other homes of a box, and whether this relay is one. */
  of(box: Uint8Array): { others: Uint8Array[]; isOwn: boolean } {
    if (this.isSmall) return { others: this.others.map(({ key }) => key), isOwn: true }
    const [first, second] = [word(box, 0), word(box, 4)]
    const best: { relay: Relay; weight: number }[] = []
    for (const relay of [this.own, ...this.others]) {
      const weight = mixed(first, second, relay.seed)
      if (best.length === HOMES && weight <= best[HOMES - 1]!.weight) continue
      best.push({ relay, weight })
      best.sort((a, b) => b.weight - a.weight || b.relay.seed - a.relay.seed)
      best.length = Math.min(best.length, HOMES)
    }
    const others = best.filter(({ relay }) => relay !== this.own)
    return { others: others.map(({ relay }) => relay.key), isOwn: others.length < HOMES }
  }

  isHome(key: Uint8Array, box: Uint8Array): boolean {
    return this.of(box).others.some((home) => bytesEq(home, key))
  }
}

const relay = (key: Uint8Array): Relay => ({ key, seed: word(key, 0) })
const word = (bytes: Uint8Array, at: number): number =>
  ((bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!) >>> 0

/** Ids and keys are random already; this only has to make a new draw of each pair. */
function mixed(first: number, second: number, seed: number): number {
  let x = Math.imul(first ^ seed, 0x9e3779b1) ^ second
  x = Math.imul(x ^ (x >>> 16), 0x85ebca6b)
  x = Math.imul(x ^ (x >>> 13) ^ seed, 0xc2b2ae35)
  return (x ^ (x >>> 16)) >>> 0
}
