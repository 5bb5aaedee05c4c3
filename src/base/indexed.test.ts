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
