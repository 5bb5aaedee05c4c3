/** Files of an account go into a backup and come back, where nothing has to be chosen or loaded. */
import { idbRun } from '../../src/base/indexed.ts'
import { BK_STORES } from '../../src/backup/container/format.ts'
import { bkManifest } from '../../src/backup/container/pack.ts'
import { bkOpenHeader } from '../../src/backup/container/read.ts'
import { bkRestore } from '../../src/backup/container/restore.ts'
import { bkWrite } from '../../src/backup/container/write.ts'
import { coreInit } from '../../src/core/index.ts'

const FILES = 32
const FILE_BYTES = 2 ** 21

export interface BackupFigures {
  mib: number
  written: number
  restored: number
  /** The same records, read and written by the browser alone. */
  read: number
  put: number
}

async function taken(work: () => Promise<unknown>): Promise<number> {
  const from = performance.now()
  await work()
  return performance.now() - from
}

export async function figures(): Promise<BackupFigures> {
  await coreInit()
  const [{ db }] = BK_STORES as [(typeof BK_STORES)[0]]
  const names = Array.from({ length: FILES }, (_, at) => `f${at}`)
  const put = await taken(async () => {
    for (const name of names) await idbRun(db(), 'files', 'readwrite', (store) => void store.put(new Uint8Array(FILE_BYTES).fill(7), name))
  })
  const read = await taken(async () => {
    for (const name of names) {
      await idbRun<Uint8Array>(db(), 'files', 'readonly', (store, give) => {
        const record = store.get(name)
        record.onsuccess = () => give(record.result)
      })
    }
  })
  const [key, salt] = [new Uint8Array(32).fill(5), new Uint8Array(16)]
  const parts: Uint8Array[] = []
  const sink = { tier: 'blob' as const, write: async (bytes: Uint8Array) => void parts.push(bytes), close: async () => {}, abort: async () => {} }
  const written = await taken(async () => bkWrite(sink, await bkManifest(), '{"enc":1}', key.slice(), salt))
  const file = new Blob(parts as BlobPart[])
  const header = await bkOpenHeader(file)
  if (!header.ok) throw new Error(`the backup cannot be read: ${header.err}`)
  const restored = await taken(async () => {
    const { wrote } = await bkRestore(file, header, key.slice())
    if (wrote !== FILES) throw new Error(`${wrote} of ${FILES} files came back`)
  })
  return { mib: (FILES * FILE_BYTES) / 2 ** 20, written, restored, read, put }
}
