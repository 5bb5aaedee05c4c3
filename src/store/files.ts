/** The sealed file store, as far as messages and their history need it. */
import { idbRun } from '../base/indexed.ts'
import { IDB_FILES } from '../base/store-names.ts'
import { state } from '../state/state.ts'
import { postToTabs, save } from '../vault/index.ts'
import { ports } from './ports.ts'

/** Seals every stored file and archived message. Made on the first write that needs it; a new password leaves it as it is. */
export function ensureFileKey(): Uint8Array {
  if (!state.fileKey) {
    state.fileKey = crypto.getRandomValues(new Uint8Array(32))
    save('file-key')
  }
  return state.fileKey
}

/** Deletes one record; with a file's own also its poster, and every tab forgets what it decoded of it. */
export async function idbDelFile(id: string): Promise<void> {
  const whole = !id.includes(':')
  if (whole) {
    ports.forgetFile(id)
    postToTabs({ type: 'file-dropped', id })
  }
  await idbRun(IDB_FILES(), 'files', 'readwrite', (store) => {
    store.delete(id)
    if (whole) store.delete(`${id}:p`)
  })
}
