/** Counts for the diagnostics panel: no keys, no texts. */
import { state } from '../state/state.ts'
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
