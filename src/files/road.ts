/**
 * Before relays kept files, these went over the session itself or through a channel of their own. A client whose core knows no
 * mail still takes these roads; for everybody else their code is never loaded.
 */
import { delivery_v2 } from '../core/index.ts'
import type { Wording } from '../state/notes.ts'
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import type * as OlderRoad from './older/index.ts'
import type { PreparedFile } from './types.ts'

export const byOlderRoad = (): boolean => !delivery_v2()

let load: (() => Promise<typeof OlderRoad>) | undefined
/** It builds on files, so it is handed in. */
export const plugOlderRoad = (real: typeof load): void => void (load = real)

let ready: Promise<typeof OlderRoad> | undefined

/** Once it resolves, what was half received before a restart is there again. */
export function olderRoad(): Promise<typeof OlderRoad> {
  const loading = ready ??= load!().then(async (road) => {
    await road.takeUp()
    return road
  })
  // The network may be back at the next file.
  loading.catch(() => ready === loading && (ready = undefined))
  return loading
}

/** The record was read again. A half received file in it is finished, or given up, whatever roads are taken now. */
export function olderRoadAgain(): void {
  ready = undefined
  if (byOlderRoad() || Object.keys(state.incomingFiles).length) olderRoad().catch(() => {})
}

/** Why this file can't go to this contact. */
export const refusalByOlderRoad = (key: PeerKey, file: PreparedFile): Promise<Wording | undefined> =>
  olderRoad().then((road) => road.refusalFor(key, file), () => ['sys.fileNoLink'])

/** A session with the contact came up. */
export function hurryOlderRoad(key: PeerKey): void {
  if (byOlderRoad() && ready) olderRoad().then((road) => road.sendWaiting(key)).catch(() => {})
}
