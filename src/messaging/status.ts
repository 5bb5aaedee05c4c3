/** The person changed their own status. */
import { state } from '../state/state.ts'
import { saveSoft } from '../vault/index.ts'
import { m2InvOn } from './mail/cells.ts'
import { m2Inv } from './mail/state.ts'
import { broadcastPresence, clearPresenceFailures } from './sending/presence.ts'

/** It belongs to the device, not to the record. */
export const SELF_STATUS_KEY = 'zelna_self_status'

/** After `state.selfStatus` was set. Invisible silences this client: what waits to be acknowledged is dropped for good. */
export function statusChanged(): void {
  if (state.selfStatus === 'invisible') {
    m2InvOn()
    clearPresenceFailures()
  } else {
    m2Inv()
  }
  saveSoft('m2')
  void broadcastPresence(true)
}
