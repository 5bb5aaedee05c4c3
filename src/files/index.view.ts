import { _wasmMod, sriWorkerUrl } from '../base/verified.ts'
import filesWorker from './files.worker.ts?worker&url'
import type { ThreadSource } from './thread.ts'

/** The files thread from verified bytes, for `plugFilesThread`. */
export const realFilesThread = (): ThreadSource => ({
  core: () => _wasmMod,
  start: async () => new Worker(await sriWorkerUrl(filesWorker), { type: 'module' }),
})
