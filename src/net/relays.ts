/** The pool: one entry for each relay the client holds channels to. */
import { isDirRelay } from './directory.ts'
import type { ChannelKind, RelayEntry } from './types.ts'

/** In configured order. Everybody walks it; `bringUpAll` alone replaces it, always as a whole. */
export let relays: RelayEntry[] = []

export function replacePool(next: RelayEntry[]): void {
  relays = next
}

/** The person's own: all but those borrowed from the catalogue. */
export function ownRelays(): RelayEntry[] {
  return relays.filter((relay) => relay.url && !isDirRelay(relay))
}

/**
 * Relays known from elsewhere than the configured list, as spec lines: those of a verified signed list. They join the
 * pool at every bring-up outside the overlay-only mode.
 */
export const _fbRelaySpecs: string[] = []

export function relayUp(relay: RelayEntry | null | undefined): boolean {
  return !!relay && (relay.idCh.ready() || relay.anonCh.ready())
}

/** Senders and pollers ask first, and skip their work while no channel of the kind is up. */
export function anyReady(kind: ChannelKind): boolean {
  return relays.some((relay) => relay[kind].ready())
}

/** Those that this client keeps closed, as it does with all but a few, are idle: whoever needs to hear all does not wait for them. */
export const relaysInUse = (kind: ChannelKind): RelayEntry[] => relays.filter((relay) => !relay[kind].manualClose)

/** By division: a relay may report more capabilities than a bit operator takes. */
export function relayOffers(relay: RelayEntry, capability: bigint): boolean {
  return Math.floor((relay.relVer?.caps ?? 0) / Number(capability)) % 2 === 1
}
