/** The name service's own store: large records, each sealed, under plain keys. Nothing here fails with an error. */
import { device } from '../base/device.ts'
import { idbGet, idbRun } from '../base/indexed.ts'
import { IDB_NS } from '../base/store-names.ts'
import { open_local, seal_local } from '../core/index.ts'
import { run } from '../state/run.ts'
import { keys } from '../vault/index.ts'
import { ensureFileKey } from './files/key.ts'

const STORE = 'kv'
/** The salt of a record that comes from elsewhere. */
const COMES = 'zelna_ns_comes'

/**
 * Names and money know by this store whether the record is this device's own or a copy, whose payments another one may have sent. From
 * the moment that the record with this salt stands here, all that lies in it is the replaced account's.
 */
export const nsReplacedBy = (salt: string): unknown => device.set(COMES, salt)

let clearing: Promise<boolean> | undefined
/** False: what the replaced account left is still there. A page may have died before it went, or the disk refused. */
export async function nsCleared(): Promise<boolean> {
  const salt = device.get(COMES)
  if (salt === null || salt !== keys.vaultSaltHex) return true
  // Not on the disk yet: where that refuses, the old account goes on, and its payments with it.
  if (run._adopting && !run.locking) return false
  return (clearing ??= idbRun(IDB_NS(), STORE, 'readwrite', (records) => void records.clear(), { strict: true }).then(({ ok }) => {
    if (ok) device.remove(COMES)
    return ok
  }).finally(() => (clearing = undefined)))
}

export const nsIdb = {
  /** Null for what is missing, out of reach, or sealed under another key. */
  async get(key: string): Promise<Uint8Array | null> {
    if (!(await nsCleared())) return null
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
    if (run._wiped || run.locking || !(await nsCleared())) return false
    const sealed = seal_local(ensureFileKey(), bytes)
    return (await idbRun(IDB_NS(), STORE, 'readwrite', (records) => void records.put(sealed, key), { strict: true })).ok
  },
  async del(key: string): Promise<boolean> {
    return (await idbRun(IDB_NS(), STORE, 'readwrite', (records) => void records.delete(key), { strict: true })).ok
  },
  /** In their order. */
  async keys(prefix = ''): Promise<string[] | null> {
    if (!(await nsCleared())) return null
    const found = await idbRun<string[]>(IDB_NS(), STORE, 'readonly', (records, give) => {
      const request = records.getAllKeys()
      request.onsuccess = () => give((request.result as string[]).filter((key) => key.startsWith(prefix)))
    })
    return found.ok ? found.value ?? [] : null
  },
}
