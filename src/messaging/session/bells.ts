/**
 * A phone that watches its mailboxes while the client is closed must know what is worth ringing for. So it hands each
 * contact a secret bell key, and frames a person would want to be woken for end in a tag made of it.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { save } from '../../vault/index.ts'
import { BELL_VER, CAP_BELL } from '../payload/markers.ts'
import { traces } from '../traces.ts'

/** The peer's key for a frame that should ring; nothing for a peer whose build could not strip the tag. */
export const bellKeyFor = (c: Contact, ring: boolean): Uint8Array | undefined =>
  ring && c.bellOut && (c.caps ?? 0) & CAP_BELL ? unhex(c.bellOut) : undefined

/** The peer shows a build that cannot strip tags, or a new session that another build may run. */
export function bellLost(c: Contact): void {
  const caps = c.caps ?? 0
  if (!c.bellOut && !(caps & CAP_BELL)) return
  traces.bellsLost++
  delete c.bellOut
  c.caps = caps & ~CAP_BELL
  state._mut++
}

/** Zeros take the key back. */
export function handleBell(peer: PeerKey, data: Uint8Array): void {
  const c = state.contacts[peer]
  if (!c || data[1] !== BELL_VER || data.length < 34) return
  const caps = (c.caps ?? 0) | CAP_BELL // The frame itself proves that the peer speaks it; an invisible one sends no presence.
  const key = hex(data.subarray(2, 34))
  const bellOut = /^0+$/.test(key) ? undefined : key
  if (caps === c.caps && bellOut === c.bellOut) return
  c.caps = caps
  if (bellOut) c.bellOut = bellOut
  else delete c.bellOut
  save('bell')
}
