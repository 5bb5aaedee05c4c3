/** Names, for whoever looks inside. */
import { state } from '../state/state.ts'
import { hasNames, namesRoomNow } from './late.ts'

export const open = {
  ns: () => ({ enabled: hasNames(), loaded: !!namesRoomNow(), vault: Object.keys(state.nsVault) }),
}
