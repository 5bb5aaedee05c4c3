/**
 * Relays borrowed from the registry's book while no relay of the person's own answers. Who they are stands here, since everybody
 * asks; how they are chosen comes late (borrowing.ts).
 */
import { span } from '../base/time.ts'
import type { RelayAddress } from './types.ts'
import { elapsed, world } from './world.ts'

/** How long the whole pool must be down before anybody else is asked, and the waits between attempts: the last one repeats. */
export const FAILOVER_AFTER_MS = 25_000
const FB_BACKOFF = [5000, 60_000, 300_000]

/** Ever longer waits while one outage lasts. */
export class Attempts {
  #made = 0
  #last = 0

  isDue(): boolean {
    return !this.#made || elapsed(this.#last) >= span(FB_BACKOFF[Math.min(this.#made, FB_BACKOFF.length) - 1]!)
  }
  note(): void {
    this.#made++
    this.#last = world.now()
  }
  /** The outage is over. */
  forget(): void {
    this.#made = 0
  }
}

export const RELAY_FALLBACK_MAX = 16

/** Their keys. */
export const borrowed = new Set<string>()
/** Who runs a relay of the person's own, as far as the book says: by its key. */
export const operators = new Map<string, string>()

/** Borrowed relays are a class apart: never ranked, capped or stored. */
export const isDirRelay = ({ key }: Pick<RelayAddress, 'key'>): boolean => borrowed.has(key)
export const catalogueGroup = (key: string): string | undefined => operators.get(key)
