/** What a browser holds of the account: to look at, to damage, and to put back. */
import type { Page } from 'playwright-core'

export interface Stored { web: string; version: string; durable: { data: string } }

/** A page of the site on which nothing runs. */
export async function still(page: Page, url: string): Promise<void> {
  await page.route('**/still', (route) => route.fulfill({ contentType: 'text/html', body: '<!doctype html><link rel="icon" href="data:,">' }))
  await page.goto(`${url}/still`)
}

/** Reads and changes what the browser holds of the account, while the client does not run. */
export async function stored(page: Page, url: string, put?: Partial<Stored> & { loseSecret?: true }): Promise<Stored> {
  await still(page, url)
  return page.evaluate(async (next) => {
    const within = async <T>(name: string, store: string, work: (records: IDBObjectStore) => IDBRequest<T>): Promise<T> => {
      const opening = indexedDB.open(name)
      const db = await new Promise<IDBDatabase>((resolve) => { opening.onsuccess = () => resolve(opening.result) })
      const transaction = db.transaction(store, 'readwrite')
      const request = work(transaction.objectStore(store))
      await new Promise((resolve) => { transaction.oncomplete = resolve })
      db.close()
      return request.result
    }
    if (next?.web) localStorage.zelna = next.web
    if (next?.version) localStorage.zelna_v = next.version
    if (next?.durable) await within('zelna-vault', 'vault', (records) => records.put(next.durable, 'record'))
    if (next?.loseSecret) await within('zelna-kv', 'kv', (records) => records.delete('devsecret'))
    const durable = await within('zelna-vault', 'vault', (records) => records.get('record'))
    return { web: localStorage.zelna, version: localStorage.zelna_v, durable }
  }, put)
}
