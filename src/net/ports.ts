/**
 * What the road to the relays reaches further down the house, in its own words. `src/app` plugs the real ones in; each
 * group is complete or absent. The defaults let the road run alone, in Node.
 */
import type { RelayChannel, RelayEntry } from './types.ts'

/** Mail and sessions. Awaited where the order protects data: the upkeep calls these one after another. */
export interface MessagingPort {
  pollIdentity(): Promise<void>
  pollSessions(): Promise<void>
  pollStrangers(): Promise<void>
  flushOutbox(): Promise<void>
  broadcastPresence(): Promise<void>
  /** A relay came back: every peer's first contact may be tried again at once. */
  fcBackoffClear(): void
  /** Pad value of one queue fetch at this relay. */
  queuePad(relay: RelayEntry): number
  /** Takes what a queue handed out into the saved spool; `via` is the queue's label. */
  spoolEnvelopes(envelopes: readonly Uint8Array[], via: number): void
  drainSpool(): Promise<void>
  /** Since a longer absence, and not all of it has come. */
  olderMailWaits(): boolean
  /** A deposit of junk for a tick without a real one, or null while cover is off. */
  coverDeposit(): Uint8Array | null
}

export interface StatusPort {
  /** The one connection status of the whole pool. */
  setStatus(online: boolean, text: string): void
  /** "up/total" for the settings rail. */
  netSummary(text: string): void
  /** The status text leads to the network settings, or no longer does. */
  znsStatusClickable(on: boolean): void
}

export interface CallsPort {
  activeCall(): { key: string; done: boolean } | null
  /** An anonymous channel came up: re-attach the conduit that rides it. */
  callChannelUp(channel: RelayChannel): void
}

/** What hangs on a relay coming up, beside mail. */
export interface FeaturesPort {
  /** Queues given up while no relay heard it. */
  qrevokeRetry(relay: RelayEntry): Promise<void>
  /** Media chunks that were out of reach may be reachable now. */
  mediaReachable(): void
  /** The subscriber beacon of the channel open on screen. */
  beaconOpenChannel(): void
  /** The name service follows every connect and close, and may start once a relay offers it. */
  netChanged(): void
  nsMaybeBoot(): void
  /** A relay has these queues and may ring for them: whom it rings has to know them too. */
  queuesRegistered(labels: readonly number[]): void
}

export interface NetPorts {
  messaging: MessagingPort
  status: StatusPort
  calls: CallsPort
  features: FeaturesPort
}

const nothing = async () => {}

export const ports: NetPorts = {
  messaging: {
    pollIdentity: nothing,
    pollSessions: nothing,
    pollStrangers: nothing,
    flushOutbox: nothing,
    broadcastPresence: nothing,
    fcBackoffClear() {},
    queuePad: () => 0,
    spoolEnvelopes() {},
    drainSpool: nothing,
    olderMailWaits: () => false,
    coverDeposit: () => null,
  },
  status: { setStatus() {}, netSummary() {}, znsStatusClickable() {} },
  calls: { activeCall: () => null, callChannelUp() {} },
  features: {
    qrevokeRetry: nothing,
    mediaReachable() {},
    beaconOpenChannel() {},
    netChanged() {},
    nsMaybeBoot() {},
    queuesRegistered() {},
  },
}

export function plugNet(real: Partial<NetPorts>): void {
  Object.assign(ports, real)
}
