/**
 * The older roads of files. A small one goes over the session in pieces (pieces.ts, and incoming.ts at the peer), a large one
 * through a channel made for it alone (stream.ts, and download.ts at the peer).
 */
import { plugNeighbours } from '../../messaging/index.ts'
import { MINUTE_MS, now, span } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import { rehydrateIncomingFiles } from './incoming.ts'
import { sweepIncomingFiles } from './transfers.ts'

export { fetchStream } from './download.ts'
export { takeFrame } from './incoming.ts'
export { refusalFor, sendOlder, sendWaiting } from './send.ts'

let begun = false

export async function takeUp(): Promise<void> {
  if (!begun) {
    begun = true
    plugNeighbours({
      xferFrom: (peer, ms) => Object.values(state.incomingFiles).some(({ sk, ts }) => sk === peer && now() - ts < ms),
    })
    setInterval(sweepIncomingFiles, span(MINUTE_MS))
  }
  await rehydrateIncomingFiles()
}
