import { Budget, DayBudget } from './budget.ts'
import type { Limits } from './config.ts'

/** What costs a relay or somebody else, and is therefore shared out: by connection, by address, or for the whole relay. */
export type Good =
  | 'request' | 'handshake' | 'signature check' | 'bundle'
  /** Newly kept; those of files have a part of the disk of their own. */
  | 'stored byte' | 'file byte'
  /** Of files, by place. */
  | 'read byte'
  /** A box that other relays are asked for. */
  | 'sought box'

/** What a request takes from the shares of its sender, before any of its work is done. */
export type Price = Readonly<Partial<Record<Good, number>>>

/** A signature to check, the one thing that costs a relay much more than it costs to ask for. */
export const CHECK: Price = { 'signature check': 1 }

const HOUR_S = 3600

export interface Share {
  /** False when too little is left for now; then nothing is taken. */
  takes(good: Good, amount: number): boolean
}

/** What the whole relay has to give, whoever asks. `hasRoom` knows its disk. */
export function relayShare(limits: Limits, clock: () => number, hasRoom: (good: Good, bytes: number) => boolean): Share {
  const checks = new Budget(limits.signatureChecksPerSecond, clock)
  const reads = new DayBudget(limits.allReadBytesPerDay, clock)
  const sought = new Budget(limits.allSoughtBoxesPerHour / HOUR_S, clock, limits.allSoughtBoxesPerHour)
  return {
    takes(good, amount) {
      switch (good) {
        case 'signature check': return checks.take(amount)
        case 'read byte': return reads.take(amount)
        case 'sought box': return sought.take(amount)
        case 'stored byte':
        case 'file byte': return hasRoom(good, amount)
        default: return true
      }
    },
  }
}
