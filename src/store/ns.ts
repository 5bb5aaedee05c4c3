/** The name service's own store: large records, each sealed, under plain keys. Nothing here fails with an error. */
import { idbGet, idbRun } from '../base/indexed.ts'
import { IDB_NS } from '../base/store-names.ts'
import { open_local, seal_local } from '../core/index.ts'
import { run } from '../state/run.ts'
import { ensureFileKey } from './files/key.ts'

const STORE = 'kv'

export const nsIdb = {
  /** Null for what is missing, out of reach, or sealed under another key. */
  async get(key: string): Promise<Uint8Array | null> {
    const found = await idbGet<Uint8Array>(IDB_NS(), STORE, key)
    if (!found.ok || !found.value) return null
    try {
      return open_local(ensureFileKey(), found.value)
    } catch {
      return null
    }
  },
  /** True once the disk has it: money may hang on it. What is being locked or wiped takes nothing more. */
  async put(key: string, bytes: Uint8Array): Promise<boolean> {
    if (run._wiped || run.locking) return false
    const sealed = seal_local(ensureFileKey(), bytes)
    return (await idbRun(IDB_NS(), STORE, 'readwrite', (records) => void records.put(sealed, key), { strict: true })).ok
  },
  async del(key: string): Promise<boolean> {
    return (await idbRun(IDB_NS(), STORE, 'readwrite', (records) => void records.delete(key), { strict: true })).ok
  },
  /** In their order. */
  async keys(prefix = ''): Promise<string[] | null> {
    const found = await idbRun<string[]>(IDB_NS(), STORE, 'readonly', (records, give) => {
      const request = records.getAllKeys()
      request.onsuccess = () => give((request.result as string[]).filter((key) => key.startsWith(prefix)))
    })
    return found.ok ? found.value ?? [] : null
  },
}
