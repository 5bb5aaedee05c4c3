/**
 * Relays borrowed from the name service's catalogue while no relay of the person's own answers. The catalogue comes with
 * the name service; until then nothing is borrowed, and these are the questions that the rest of the road asks.
 */
import type { RelayAddress } from './types.ts'

/** Borrowed relays are a class apart: never ranked, capped or stored. */
export function isDirRelay(_relay: RelayAddress): boolean {
  return false
}

/** Who runs a relay, as far as the catalogue says. */
export function catalogueGroup(_key: string): string | undefined {
  return undefined
}

/** May relays of the catalogue be asked at all? The settings show it as a switch. */
export function dirFbMay(): boolean {
  return false
}

/** Run every few seconds beside `maybeFailover`. */
export function maybeDirFallback(): void {}

/** At start: reads the stored copy of the catalogue. */
export async function relayDirLoad(): Promise<void> {}
