/** A deleted contact leaves no trace: everything kept under its key goes, saved or not. */
import { conversationGone } from '../../state/news.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { retireSession } from './identity.ts'

export function purgePeerState(key: PeerKey): void {
  retireSession(key)
  state.pendingInit.delete(key)
  state._rqAll.delete(key)
  state.outbox = state.outbox.filter((item) => item.key !== key)
  for (const part of [
    state.pendingFirst, state.sendCtr, state.recvCursor, state.migStart, state.recvDone, state.stuckSince, state._stuckP,
    state.seenFrames, state.outFrames, state.lastReadSent, state.seedHist, state.ephDead, state.rxMid, state._rxMidIdx,
    state.ackRx, state._midAck, state._initRate, state._biBase, state._sidC,
  ]) delete part[key]
  conversationGone.emit(key)
  state._mut++
}
