/** What the road to the relays shows of itself. */
import { relays } from './relays.ts'
import type { RelayChannel } from './types.ts'

const closedByHand = (channel: RelayChannel): boolean => channel.manualClose

export const open = {
  parked: () => relays.map(({ url, idCh, anonCh }) => ({ url, idMc: closedByHand(idCh), anMc: closedByHand(anonCh), idWs: idCh.ws?.readyState ?? -1 })),
}

export const driven = {}
