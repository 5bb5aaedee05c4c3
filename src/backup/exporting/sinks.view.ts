/** Where a backup can go in this browser, the best way first. Only the last one holds the whole file in memory. */
import { download } from '../../kit/index.view.ts'
import type { BackupSink } from '../container/write.ts'
import { screens } from '../ports.ts'

export type Tier = BackupSink['tier']
export const BLOB_DOWNLOAD_MAX = 256 * 1_048_576

interface SavePicker {
  showSaveFilePicker?(options: object): Promise<FileSystemFileHandle>
}
const picker = globalThis as unknown as SavePicker

export const bkTiers = (): Tier[] => [
  ...(picker.showSaveFilePicker ? ['fsa' as const] : []),
  ...(screens.canStream() ? ['sw' as const] : []),
  'blob',
]

/** Only inside of a press. Rejects with an AbortError when the person closed it. */
export const bkPick = (name: string): Promise<FileSystemFileHandle> => picker.showSaveFilePicker!({
  suggestedName: name, types: [{ description: 'Zelna account', accept: { 'application/octet-stream': ['.zelnabak'] } }],
})

/** What a picker made for nothing. A file that still holds something is somebody's earlier backup. */
export async function bkDiscard(handle: FileSystemFileHandle): Promise<void> {
  try {
    if ((await handle.getFile()).size === 0) await (handle as FileSystemFileHandle & { remove?(): Promise<void> }).remove?.()
  } catch {
    // An empty file stays behind: it can't be taken for a backup.
  }
}

export async function bkSinkFSA(handle: FileSystemFileHandle): Promise<BackupSink> {
  const stream = await handle.createWritable({ keepExistingData: false })
  return {
    tier: 'fsa',
    write: (bytes) => stream.write(bytes as BufferSource),
    close: () => stream.close(),
    abort: () => stream.abort().catch(() => {}),
  }
}

export function bkSinkBlob(name: string): BackupSink {
  let parts: Uint8Array[] = []
  return {
    tier: 'blob',
    write: async (bytes) => void parts.push(bytes),
    async close() {
      const file = new Blob(parts as BlobPart[], { type: 'application/octet-stream' })
      parts = []
      download(file, name)
    },
    abort: async () => void (parts = []),
  }
}
