import { Budget } from './budget.ts'
import type { Limits } from './config.ts'

/** What costs a relay or somebody else, and is therefore shared out: by connection, by address, or for the whole relay. */
export type Good = 'request' | 'handshake' | 'signature check' | 'bundle' | 'stored byte'

/** What a request takes from the shares of its sender, before any of its work is done. */
export type Price = Readonly<Partial<Record<Good, number>>>

/** A signature to check, the one thing that costs a relay much more than it costs to ask for. */
export const CHECK: Price = { 'signature check': 1 }

export interface Share {
  /** False when too little is left for now; then nothing is taken. */
  takes(good: Good, amount: number): boolean
}

/** What the whole relay has to give, whoever asks. `hasRoom` knows its disk. */
export function relayShare(limits: Limits, clock: () => number, hasRoom: (bytes: number) => boolean): Share {
  const checks = new Budget(limits.signatureChecksPerSecond, clock)
  return {
    takes(good, amount) {
      if (good === 'signature check') return checks.take(amount)
      return good !== 'stored byte' || hasRoom(amount)
    },
  }
}
