/** Operations on everything a store holds: its size, and the lists that backups of the older form carry. */
import { b64dec, b64enc } from '../../base/base64.ts'
import { idbRun, storedBytes } from '../../base/indexed.ts'
import { IDB_ARCH, IDB_FILES } from '../../base/store-names.ts'
import { ports } from '../ports.ts'
import { namesApart } from './apart.ts'
import { isKnownForm } from './ids.ts'
import { activeDownloads } from './in-flight.ts'
import { FILES, idbPutFile } from './records.ts'

/** The length of all values together; one at a time is held. What was counted before a failure still tells something. */
export async function idbStoreBytes(dbName: string, storeName: string): Promise<number> {
  let sum = 0
  await idbRun(dbName, storeName, 'readonly', (store) => {
    const request = store.openCursor()
    request.onsuccess = () => {
      const cursor = request.result
      if (!cursor) return
      const value = cursor.value as { byteLength?: number; size?: number } | null
      sum += value?.byteLength ?? value?.size ?? 0
      cursor.continue()
    }
  })
  return sum
}

/**
 * Empties the file store but for these records, for what is being written and has no owner yet, for files on their way, and for frames
 * that may have to go again. In one transaction: a picture that stays is never out of it. False: the store did not confirm it.
 */
export async function dropFilesBut(kept: readonly string[]): Promise<boolean> {
  const spared = [...new Set([...kept, ...namesApart(), ...ports.heldRecords(), ...activeDownloads.keys()])]
  const { ok } = await idbRun(IDB_FILES(), FILES, 'readwrite', (store) => {
    const names = store.getAllKeys()
    names.onsuccess = () => {
      for (const name of names.result) {
        if (!spared.some((id) => name === id || String(name).startsWith(`${id}:`))) store.delete(name)
      }
    }
  })
  return ok
}

/** Every record with its name, all in memory at once. Empty when the store gives no answer. */
export async function idbGetAllKV(dbName: string, storeName: string): Promise<[string, Uint8Array][]> {
  const found = await idbRun<[string, Uint8Array | Blob][]>(dbName, storeName, 'readonly', (store, give) => {
    const names = store.getAllKeys()
    const values = store.getAll()
    values.onsuccess = () => give(names.result.map((name, at) => [String(name), values.result[at] as Uint8Array | Blob]))
  })
  return Promise.all(((found.ok && found.value) || []).map(async ([name, value]) => [name, await storedBytes(value)] as [string, Uint8Array]))
}

// ── Backups of the older form: the values stay sealed under the file key, which travels with the account ─────────────

export async function collectFileBlobs(): Promise<{ id: string; b64: string }[]> {
  const records = await idbGetAllKV(IDB_FILES(), FILES)
  return records.map(([id, value]) => ({ id, b64: b64enc(value) })).filter(({ b64 }) => b64)
}

export async function collectArch(): Promise<{ k: string; b64: string }[]> {
  const records = await idbGetAllKV(IDB_ARCH(), 'arch')
  return records.map(([k, value]) => ({ k, b64: b64enc(value) })).filter(({ b64 }) => b64)
}

export interface PutBack {
  n: number
  failed: number
}

/** The list comes from a file that anybody may have written: only names that this store gives are taken. */
export const restoreFileBlobs = (files: unknown): Promise<PutBack> =>
  putBack(files, 'id', async (id, value) => isKnownForm(id) && idbPutFile(id, value))

export const restoreArch = (arch: unknown): Promise<PutBack> =>
  putBack(arch, 'k', async (k, value) => (await idbRun(IDB_ARCH(), 'arch', 'readwrite', (store) => void store.put(value, k))).ok)

/** What has another shape is no record, and counts as nothing. */
async function putBack(list: unknown, name: 'id' | 'k', put: (key: string, value: Uint8Array) => Promise<boolean>): Promise<PutBack> {
  const result = { n: 0, failed: 0 }
  for (const entry of Array.isArray(list) ? (list as unknown[]) : []) {
    const { [name]: key, b64 } = (entry ?? {}) as Record<string, unknown>
    if (typeof key !== 'string' || typeof b64 !== 'string') continue
    try {
      if (await put(key, b64dec(b64))) result.n++
      else result.failed++
    } catch {
      result.failed++
    }
  }
  return result
}
