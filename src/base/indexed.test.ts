import { IDBFactory } from 'fake-indexeddb'
import { expect, it } from 'vitest'
import { giveUpOpenings, idbOpen, plugIndexedDB } from './indexed.ts'

it('a page that is left while it makes a store leaves nothing half made, and the next one can open it', async () => {
  const stored = new IDBFactory()
  plugIndexedDB(stored)
  const left = idbOpen('notes', 'all')
  giveUpOpenings()
  expect([await left, await stored.databases()]).toEqual([null, []])
  const next = await idbOpen('notes', 'all')
  expect([...next!.objectStoreNames]).toEqual(['all'])
  next!.close()
})

it('a page can be left at any moment of a first opening', async () => {
  for (let moment = 0, opened = false; !opened; moment++) {
    const stored = new IDBFactory()
    plugIndexedDB(stored)
    const left = idbOpen('notes', 'all')
    for (let turn = 0; turn < moment; turn++) await new Promise((done) => { setImmediate(done) })
    giveUpOpenings()
    const db = await left
    opened = !!db
    db?.close()
  }
})
