/** The person changed their own status. */
import { device } from '../base/device.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { save } from '../vault/index.ts'
import { m2InvOn } from './mail/cells.ts'
import { m2Inv } from './mail/state.ts'
import { broadcastPresence, clearPresenceFailures } from './sending/presence.ts'

/** It belongs to the device; the record only remembers who hides. */
export const SELF_STATUS_KEY = 'zelna_self_status'

/** In this page's life. */
let isChosen = false

/** After `state.selfStatus` was set. Invisible silences this client: what waits to be acknowledged is dropped for good. */
export function statusChanged(): void {
  isChosen = true
  if (state.selfStatus === 'invisible') {
    m2InvOn()
    clearPresenceFailures()
  } else {
    m2Inv()
  }
  // The first save of a start holds it too.
  if (run._stateLoaded) save('m2')
  void broadcastPresence(true)
}

/**
 * What a browser keeps for the device reaches the disk late, and one that was killed may have forgotten the latest choice. So the
 * record remembers who hides: at a start nobody is shown against their will.
 */
export function stayInvisible(stored: unknown): void {
  if (run._stateLoaded || isChosen || !(stored as { inv?: 1 } | undefined)?.inv) return
  state.selfStatus = 'invisible'
  device.set(SELF_STATUS_KEY, 'invisible')
}
