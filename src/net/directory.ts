/**
 * Relays borrowed from the registry's book while no relay of the person's own answers. Who they are stands here, since everybody
 * asks; how they are chosen comes late (borrowing.ts).
 */
import type { RelayAddress } from './types.ts'

/** How long the whole pool must be down before anybody else is asked, and the waits between attempts: the last one repeats. */
export const FAILOVER_AFTER_MS = 25_000
export const FB_BACKOFF = [5000, 60_000, 300_000]
export const RELAY_FALLBACK_MAX = 16

/** Their keys. */
export const borrowed = new Set<string>()
/** Who runs a relay of the person's own, as far as the book says: by its key. */
export const operators = new Map<string, string>()

/** Borrowed relays are a class apart: never ranked, capped or stored. */
export const isDirRelay = ({ key }: Pick<RelayAddress, 'key'>): boolean => borrowed.has(key)
export const catalogueGroup = (key: string): string | undefined => operators.get(key)
