/** What the floors above ask of files. Called once by `src/app`, before the record is loaded. */
import { sriImport } from '../base/verified.ts'
import { plugNeighbours } from '../messaging/index.ts'
import { recordReplaced } from '../state/news.ts'
import { state } from '../state/state.ts'
import { plugStore, wentToArchive } from '../store/index.ts'
import { plugNote } from '../vault/index.ts'
import { sendKey } from './engine/marks.ts'
import { f2, loadFiles, recordOf, savedFiles } from './records.ts'
import { dropHalfFiles, followToArchive, takeOverMarks } from './receiving/download.ts'
import { hurryOlderRoad, olderRoadAgain, plugOlderRoad } from './road.ts'
import { fileMarks } from './sending/marks.ts'
import { hurryUploads } from './sending/queue.ts'
import { failInterrupted, takeKept } from './sending/send.ts'
import { endThread } from './thread.ts'
import { filesInvisible, filesTick, sweepSoon } from './upkeep.ts'

export function joinFiles(): void {
  plugOlderRoad(() => sriImport(() => import('./older/index.ts')))
  plugNeighbours({
    drainPendingFiles(peer) {
      hurryUploads(peer)
      hurryOlderRoad(peer)
    },
    fileMailTick: filesTick,
    fileMailSaved: savedFiles,
    fileMailLoaded(stored) {
      loadFiles(stored)
      sweepSoon()
    },
    fileMailInvisible: filesInvisible,
    fileMarks,
    fileIsOffered: ({ id }) => !!recordOf(id),
  })
  plugStore({ heldRecords: () => Object.values(f2.out).flatMap(({ fid, ph, lid }) => [sendKey(fid), ...(ph === 0 ? [lid] : [])]), dropHalfFiles })
  wentToArchive.on(followToArchive)
  plugNote('file', takeKept)
  recordReplaced.on(() => {
    for (const { messages } of [...Object.values(state.contacts), ...Object.values(state.groups)]) takeOverMarks(messages)
    endThread()
    failInterrupted()
    olderRoadAgain()
  })
}
