import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { beforeEach, expect, it, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { idbDelFile, storeFile } from '../../store/index.ts'
import { keys } from '../../vault/index.ts'
import { fileLocalLost } from './lost.ts'

let m: Message

beforeEach(async () => {
  await coreInit()
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  plugIndexedDB(new IDBFactory())
  device.plug(memoryStore())
  clearState()
  keys.vaultKey = new Uint8Array(32)
  state.account = new Uint8Array(1)
  m = { who: 'me', ts: 1, id: 'm1', file: { id: (await storeFile(new Uint8Array(9)))! }, loc: { id: 'there' } }
  state.contacts['a'.repeat(64)] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [m] }
})

it('offers an own file again whose copy here is gone, as long as the relays can be asked for it', async () => {
  expect(await fileLocalLost(m)).toBe(false)
  await idbDelFile(m.file!.id!)
  const { loc } = m
  delete m.loc
  expect(await fileLocalLost(m)).toBe(false)
  m.loc = loc
  expect([await fileLocalLost(m), m.file!.id]).toEqual([true, undefined])
})

it('gives nothing up while the store is silent', async () => {
  const { id } = m.file!
  plugIndexedDB({ open: () => { throw new Error('silent') } } as unknown as IDBFactory)
  expect([await fileLocalLost(m), m.file!.id]).toEqual([null, id])
})
