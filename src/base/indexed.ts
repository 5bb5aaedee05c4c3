/**
 * The indexed stores of this device. Some engines leave an open or a write pending for ever, and a wipe can only delete
 * a database that nobody holds open: so every operation takes a connection of its own for one transaction, has a limit
 * in time, and settles exactly once. No failure here ever means "absent".
 */
export const IDB_OPEN_TIMEOUT = 4000
export const IDB_TX_TIMEOUT = 20_000
const DELETE_TIMEOUT = 3000

let factory: IDBFactory | undefined
/** For tests, and for several clients in one process. */
export function plugIndexedDB(real: IDBFactory | undefined): void {
  factory = real
}

export type Verdict<T> = { ok: true; value: T } | { ok: false; err: string }
export interface TransactionOptions {
  /** The answer waits until the bytes are on the disk itself. */
  strict?: boolean
  waitMs?: number
}
/** Queues requests on the store and hands over the result, which counts only once the transaction completed. */
export type Work<T> = (store: IDBObjectStore, give: (value: T) => void) => void

/** Openings without an answer yet. */
const opening = new Set<IDBOpenDBRequest>()

/**
 * For a page that is left. A browser may keep it for a return, and a store that it has half made would hold up every later
 * page of this site.
 */
export function giveUpOpenings(): void {
  for (const request of opening) {
    request.onupgradeneeded = () => request.transaction!.abort()
    try {
      request.transaction?.abort()
    } catch {
      // Being written already: it will be whole.
    }
  }
}

/** A fresh connection to `dbName`, made with its one object store when new; null when the store gives no answer. */
export function idbOpen(dbName: string, store: string, waitMs = IDB_OPEN_TIMEOUT): Promise<IDBDatabase | null> {
  return new Promise((resolve) => {
    let settled = false
    const settle = (db: IDBDatabase | null): void => {
      if (settled) {
        db?.close()
        return
      }
      settled = true
      clearTimeout(guard)
      resolve(db)
    }
    const guard = setTimeout(() => settle(null), waitMs)
    try {
      const request = (factory ?? globalThis.indexedDB).open(dbName, 1)
      opening.add(request)
      request.onupgradeneeded = () => request.result.createObjectStore(store)
      request.onsuccess = () => {
        opening.delete(request)
        request.result.onversionchange = () => request.result.close()
        settle(request.result)
      }
      request.onerror = () => {
        opening.delete(request)
        settle(null)
      }
      request.onblocked = () => settle(null)
    } catch {
      settle(null)
    }
  })
}

/** One transaction on an open connection, which stays the caller's. */
export function idbTransact<T>(
  db: IDBDatabase, store: string, mode: IDBTransactionMode, work: Work<T>, options: TransactionOptions = {},
): Promise<Verdict<T | undefined>> {
  return new Promise((resolve) => {
    let value: T | undefined
    const settle = (verdict: Verdict<T | undefined>): void => {
      clearTimeout(guard)
      resolve(verdict)
    }
    const guard = setTimeout(() => settle({ ok: false, err: 'timeout' }), options.waitMs ?? IDB_TX_TIMEOUT)
    try {
      const transaction = db.transaction(store, mode, options.strict ? { durability: 'strict' } : {})
      transaction.oncomplete = () => settle({ ok: true, value })
      // An abort may follow a request that succeeded, and is all that some engines tell of a suspended page.
      transaction.onerror = transaction.onabort = (event) => {
        const cause = transaction.error ?? (event.target as IDBRequest | null)?.error
        settle({ ok: false, err: cause?.name ?? 'abort' })
      }
      work(transaction.objectStore(store), (given) => (value = given))
    } catch (error) {
      settle({ ok: false, err: (error instanceof Error && error.name) || 'throw' })
    }
  })
}

/** Opens, runs one transaction and closes again. A store that does not open gives "open". */
export async function idbRun<T>(
  dbName: string, store: string, mode: IDBTransactionMode, work: Work<T>, options?: TransactionOptions,
): Promise<Verdict<T | undefined>> {
  const db = await idbOpen(dbName, store)
  if (!db) return { ok: false, err: 'open' }
  try {
    return await idbTransact(db, store, mode, work, options)
  } finally {
    db.close()
  }
}

/** Deletes a whole database: only this takes its bytes off the disk. False: it may still be there. */
export function idbDelete(dbName: string, waitMs = DELETE_TIMEOUT): Promise<boolean> {
  return new Promise((resolve) => {
    const guard = setTimeout(() => resolve(false), waitMs)
    const settle = (gone: boolean): void => {
      clearTimeout(guard)
      resolve(gone)
    }
    try {
      const request = (factory ?? globalThis.indexedDB).deleteDatabase(dbName)
      request.onsuccess = () => settle(true)
      request.onerror = () => settle(false)
    } catch {
      settle(false)
    }
  })
}

export function idbGet<T>(dbName: string, store: string, key: string): Promise<Verdict<T | undefined>> {
  return idbRun<T>(dbName, store, 'readonly', (records, give) => {
    const request = records.get(key)
    request.onsuccess = () => give(request.result as T)
  })
}

/** Empties a store and leaves it standing, for tabs that hold it open. */
export function idbClear(dbName: string, store: string): Promise<Verdict<undefined>> {
  return idbRun<undefined>(dbName, store, 'readwrite', (records) => void records.clear())
}
