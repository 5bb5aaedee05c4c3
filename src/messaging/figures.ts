/** Counts for the diagnostics panel: no keys, no texts. */
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { drops } from './drops.ts'
import { heldPeers } from './healing/heal.ts'
import { m2Stats } from './mail/cells.ts'
import { memory } from './memory.ts'
import { pollStats } from './polling/counts.ts'

export function messagingFigures() {
  return {
    heal: { held: heldPeers().length, ...state.sxStats },
    dropped: { count: drops.count, ...drops.why },
    poll: { ...pollStats },
    mail: { ...m2Stats },
    /** Why the head of a peer's queue did not go. */
    queues: [...memory.tdWhy].map(([peer, why]) => ({ peer: peer.slice(0, 8), ...why })),
  }
}

/** Of one person: when their last word of presence came and the last one went, how many are unanswered, and how many failed. */
export const beaconFigures = (key: PeerKey) => ({
  heard: state.contacts[key]?.prIn, sent: memory.lastPresenceAt.get(key), unacked: memory.beaconUnacked.get(key) ?? 0,
  fails: memory.presenceDeliveryFailures.get(key) ?? 0,
})
