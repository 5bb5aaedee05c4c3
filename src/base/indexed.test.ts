import { IDBFactory } from 'fake-indexeddb'
import { expect, it } from 'vitest'
import { giveUpOpenings, idbGet, idbOpen, idbRun, idbTransact, plugIndexedDB, type Opening } from './indexed.ts'

const connected = (opening: Opening): IDBDatabase => {
  if (!opening.ok) throw new Error(opening.err)
  return opening.db
}

it('a page that is left while it makes a store leaves nothing half made, and the next one can open it', async () => {
  const stored = new IDBFactory()
  plugIndexedDB(stored)
  const left = idbOpen('notes', 'all')
  giveUpOpenings()
  expect([(await left).ok, await stored.databases()]).toEqual([false, []])
  const next = connected(await idbOpen('notes', 'all'))
  expect([...next.objectStoreNames]).toEqual(['all'])
  next.close()
})

it('a page can be left at any moment of a first opening', async () => {
  for (let moment = 0, opened = false; !opened; moment++) {
    const stored = new IDBFactory()
    plugIndexedDB(stored)
    const left = idbOpen('notes', 'all')
    for (let turn = 0; turn < moment; turn++) await new Promise((done) => { setImmediate(done) })
    giveUpOpenings()
    const opening = await left
    opened = opening.ok
    if (opening.ok) opening.db.close()
  }
})

it('a store says why it does not open, and whether it had to be made anew', async () => {
  const stored = new IDBFactory()
  plugIndexedDB(stored)
  const put = () => idbRun('notes', 'all', 'readwrite', (store) => void store.put('Milk', 'a'))
  expect([await put(), await put()]).toEqual([{ ok: true, value: undefined, anew: true }, { ok: true, value: undefined }])
  // As Chromium answers on a full disk.
  stored.open = () => {
    const request = { error: new DOMException('full', 'QuotaExceededError') } as unknown as IDBOpenDBRequest
    setTimeout(() => request.onerror!({} as Event))
    return request
  }
  expect(await idbGet('notes', 'all', 'a')).toEqual({ ok: false, err: 'QuotaExceededError', shut: true })
})

it('a page that stood still still gets what is stored', async () => {
  plugIndexedDB(new IDBFactory())
  const stand = (): void => {
    for (const until = Date.now() + 60; Date.now() < until;);
  }
  const opening = idbOpen('notes', 'all', 20)
  stand()
  const db = connected(await opening)
  const kept = idbTransact<string>(db, 'all', 'readwrite', (store, give) => {
    store.put('photo', 'a')
    const request = store.get('a')
    request.onsuccess = () => give(request.result)
  }, { waitMs: 20 })
  stand()
  expect(await kept).toEqual({ ok: true, value: 'photo' })
  db.close()
})
