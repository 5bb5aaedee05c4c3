import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { coreInit, set_delivery_v2 } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { loadFileWhole, storeFile } from '../../store/index.ts'
import { retrySend } from './send.ts'

const disk = vi.hoisted(() => ({ isDead: false }))
vi.mock('../../vault/index.ts', async (real) => ({
  ...(await real<object>()), amSecondary: () => false, save() {}, saveSoft() {}, saveAhead: async () => !disk.isDead,
}))

beforeEach(async () => {
  await coreInit()
  set_delivery_v2(true)
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  plugIndexedDB(new IDBFactory())
  device.plug(memoryStore())
  clearState()
  state.account = new Uint8Array(1)
})

test('a power cut right after a failed file is tried again, before that was saved, costs no recording', async () => {
  const id = (await storeFile(new Uint8Array(99)))!
  const m: Message = { who: 'me', ts: 1, id: 'm1', failed: true, file: { id, name: 'a', mime: 'audio/ogg', size: 99, voice: true, dur: 1 } }
  state.contacts['a'.repeat(64)] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [m] }
  disk.isDead = true
  await retrySend(m)
  expect(m.file!.id).not.toBe(id)
  // The record on the disk names this one.
  expect(await loadFileWhole(id)).toHaveLength(99)

  disk.isDead = false
  m.failed = true
  const second = m.file!.id!
  await retrySend(m)
  await vi.waitFor(async () => expect(await loadFileWhole(second)).toBeNull())
})
