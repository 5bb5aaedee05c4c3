/**
 * Rollback detection. The generation rises whenever a ratchet moves and rides in every record; the highest one that landed
 * is mirrored in an indexed store of its own. A record that opens with less has been put back: its ratchets are spent.
 */
import { now } from '../../base/time.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import { idbKv } from '../keys/device-secret.ts'
import { ports } from '../ports.ts'

const MIRROR_AFTER_MS = 3000
/** Highest generation of a landed record: only such a one may be mirrored, or every crash would read as a rollback. */
let landed = 0

/** Called at every commit of a send ratchet and every replaced session. */
export function vgenBump(): void {
  state._vgen = Math.max(state._vgen + 1, now())
}

export function vgenLanded(generation: number): void {
  landed = Math.max(landed, generation)
  state._vgenMirT ??= setTimeout(() => {
    state._vgenMirT = null
    void mirrorGeneration()
  }, MIRROR_AFTER_MS)
}

export async function mirrorGeneration(): Promise<void> {
  const generation = landed
  // It would greet the next account as a rollback.
  if (run._wiped) return
  if (generation > state._vgenMirAt && (await idbKv('put', 'vgen', generation))) {
    state._vgenMirAt = Math.max(state._vgenMirAt, generation)
  }
}

/** The verdict on the loaded record, by the writer before anything is sent. */
export async function vgenCheck(): Promise<void> {
  const mirror = await idbKv('get', 'vgen')
  if (typeof mirror !== 'number') return
  state._vgenMirAt = mirror
  const loaded = state._vgenLoaded
  if (loaded !== null && mirror <= loaded) return
  if (loaded !== null) {
    console.warn('Zelna: the vault is older than this device already wrote — every session is re-initiated')
    ports.abandonSessions()
  }
  state._vgen = Math.max(state._vgen, mirror)
  vgenBump()
  // The verdict is given once: what is held now is current.
  state._vgenLoaded = state._vgen
}
