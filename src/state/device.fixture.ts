/** A device on which Zelna never ran, for tests. */
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { device, memoryStore, type TextStore } from '../base/device.ts'
import { plugIndexedDB } from '../base/indexed.ts'
import { clearRun } from './run.ts'
import { clearState } from './state.ts'

export function emptyDevice(): { disk: IDBFactory; settings: TextStore } {
  Object.assign(globalThis, { IDBKeyRange })
  const disk = new IDBFactory()
  const settings = memoryStore()
  plugIndexedDB(disk)
  device.plug(settings)
  clearRun()
  clearState()
  return { disk, settings }
}
