/** A deposit that looks like a text to somebody. Relays would store and spread it as mail that nobody ever fetches. */
import { account_pq_gen, mail2_cover_deposit } from '../../core/index.ts'
import { now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import { stranger } from '../peers.ts'

/** Off: it would push out real mail. Real deposits keep the rhythm all the same. */
const M2_COVER: boolean = false

export function coverDeposit(): Uint8Array | null {
  return M2_COVER ? mail2_cover_deposit(now(), ...m2CoverPq()) : null
}

/** The seal a real frame to one of the contacts would have. */
function m2CoverPq(): [gen: number, hasPq: boolean, learnedMs: number] {
  const peers = Object.keys(state.sessions).filter((key) => state.contacts[key]?.sign && !stranger(key))
  const c = state.contacts[peers[crypto.getRandomValues(new Uint32Array(1))[0]! % peers.length]!]
  if (c) return [c.peerPqGen ?? 0, !!c.peerPq, c.peerPqAt ?? 0]
  try {
    return [account_pq_gen(state.account!), true, now()]
  } catch {
    return [0, true, now()]
  }
}
