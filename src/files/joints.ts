/** What the floors above ask of files. Called once by `src/app`, before the record is loaded. */
import { plugNeighbours } from '../messaging/index.ts'
import { recordReplaced } from '../state/news.ts'
import { plugStore } from '../store/index.ts'
import { sendKey } from './engine/send.ts'
import { f2, loadFiles, savedFiles } from './records.ts'
import { fileMarks } from './sending/marks.ts'
import { hurryUploads } from './sending/queue.ts'
import { failInterrupted } from './sending/send.ts'
import { endThread } from './thread.ts'
import { filesInvisible, filesTick, sweepSoon } from './upkeep.ts'

export function joinFiles(): void {
  plugNeighbours({
    drainPendingFiles: hurryUploads,
    fileMailTick: filesTick,
    fileMailSaved: savedFiles,
    fileMailLoaded(stored) {
      loadFiles(stored)
      sweepSoon()
    },
    fileMailInvisible: filesInvisible,
    fileMarks,
  })
  plugStore({ heldRecords: () => Object.keys(f2.out).map(sendKey) })
  recordReplaced.on(() => {
    endThread()
    failInterrupted()
  })
}
