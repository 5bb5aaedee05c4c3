import { idbRun } from '../../base/indexed.ts'
import { IDB_FILES } from '../../base/store-names.ts'
import { postToTabs, saveAhead } from '../../vault/index.ts'
import { forgetFile } from './addresses.ts'
import { activeDownloads } from './in-flight.ts'
import { FILES, idbKeysPrefix } from './records.ts'

/** Deletes a record; with a file's own also its pieces and its poster, and every tab forgets what it decoded of it. */
export const idbDelFile = (id: string): Promise<void> => deleteRecords([id])

export async function deleteRecords(ids: readonly string[]): Promise<void> {
  const files = ids.filter((id) => !id.includes(':'))
  for (const id of files) {
    activeDownloads.delete(id)
    forgetFile(id)
    postToTabs({ type: 'file-dropped', id })
  }
  await idbRun(IDB_FILES(), FILES, 'readwrite', (store) => {
    for (const id of ids) store.delete(id)
    for (const id of files) store.delete(IDBKeyRange.bound(`${id}:`, `${id}:\uffff`))
  })
}

/**
 * For what the record names no more: the one on the disk still does, and would ask for it after a power cut. Where no save lands,
 * it is left to the collection.
 */
export async function deleteOnceSaved(id: string, tag: string): Promise<void> {
  // Whoever lets go of it may still be changing the record.
  await Promise.resolve()
  if (await saveAhead(tag)) await idbDelFile(id)
}

const STEP = 128

/** Everything under names that begin so: what a finished download leaves. In steps, so that nobody waits for all of it. */
export async function deletePrefix(prefix: string): Promise<void> {
  const names = (await idbKeysPrefix(prefix)) ?? []
  for (let from = 0; from < names.length; from += STEP) {
    await idbRun(IDB_FILES(), FILES, 'readwrite', (store) => {
      for (const name of names.slice(from, from + STEP)) store.delete(name)
    })
  }
}
