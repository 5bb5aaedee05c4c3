/**
 * What crossed the peer's request to clear the chat. It had not seen it when it asked, and shows it once it comes: so it stays here,
 * too. Whatever it may have seen goes, since it wants nothing of that to be left.
 */
import { hex } from '../../base/bytes.ts'
import { state } from '../../state/state.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { X_ACK, xGet } from '../session/ext.ts'
import { sidOf } from '../session/identity.ts'
import { readAck, wasUnopened } from '../session/received.ts'
import { placesOf } from '../session/whereabouts.ts'

/** `ext`: the record of the very frame that asks. An earlier one does not tell what the peer has opened since. */
export function crossing(peer: PeerKey, ext: Uint8Array = new Uint8Array()): ReadonlySet<Message> {
  const c = state.contacts[peer]
  const begun = state.migStart[peer]
  if (!c || begun === undefined) return new Set()
  const ack = readAck(xGet(ext, X_ACK) ?? new Uint8Array())
  const isOfSession = !!ack && hex(ack.sid) === sidOf(peer)
  /** A first contact has the place 0, and started the session. */
  const isUnseen = (place: number): boolean => isOfSession && place > 0 && wasUnopened(ack, place - 1, state.sendCtr[peer] ?? 0)
  const isOnItsWay = (m: Message): boolean => m.who === 'me' && !!(m.text || m.file) && !m.fwd && !m.failed && !m.read && m.st !== 2
    && (!!m.pending || m.prog !== undefined || m.sctr !== undefined)
  // What is older than the session may have come on the one before.
  return new Set(c.messages.filter((m) =>
    isOnItsWay(m) && m.ts >= begun && !m.was && (!m.mid || m.mid !== c.sx?.mid) && placesOf(peer, m).every(isUnseen)))
}
