import { IDBFactory, IDBKeyRange, IDBObjectStore } from 'fake-indexeddb'
import { beforeAll, expect, test, vi } from 'vitest'
import { plugIndexedDB } from '../../base/indexed.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { archPutAll, archRead } from '../../store/archive.ts'
import { msgDelBody, msgDelHash } from '../payload/retract.ts'
import { plugNeighbours } from '../ports.ts'
import { addPanicAlert, handleMsgDelete } from './controls.ts'

const PEER = 'a'.repeat(64)
beforeAll(() => coreInit())

test('after a new session an older message with the same counter does not hide the one to delete', async () => {
  clearState()
  const deleted: (string | undefined)[] = []
  plugNeighbours({ deleteSingleMessage: async (_peer, { text }) => void deleted.push(text) })
  const line = (text: string, who: Message['who'], rctr: number): Message =>
    ({ who, text, id: text, ts: 1, ...(who === 'me' ? { sctr: rctr } : { rctr }) })
  state.contacts[PEER] = {
    name: 'Anna', lastSeen: 0, unread: 0, _older: [line('paged in', 'them', 3)],
    messages: [line('of the old session', 'them', 3), line('mine', 'me', 3), line('of the new session', 'them', 3)],
  }
  for (const text of ['of the old session', 'paged in', 'of the new session', 'never said']) {
    await handleMsgDelete(PEER, msgDelBody(3, msgDelHash({ text }), true)!)
  }
  await handleMsgDelete(PEER, msgDelBody(3, msgDelHash({ text: 'mine' }), false)!)
  expect(deleted).toEqual(['of the old session', 'paged in', 'of the new session', 'mine'])
})

test('whoever asks to delete texts that never were has the history read once, and one that is there still goes', async () => {
  clearState()
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  plugIndexedDB(new IDBFactory())
  const count = 1000
  const texts = Array.from({ length: count }, (_, at): Message => ({ who: 'them', text: `text ${at}`, id: `id${at}`, ts: 1, rctr: at }))
  await archPutAll(PEER, 0, texts)
  state.contacts[PEER] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [], archSeq: count }
  const ask = (text: string, at: number) => handleMsgDelete(PEER, msgDelBody(at, msgDelHash({ text }), true)!)
  await ask('never said', 5)
  const reads = [vi.spyOn(IDBObjectStore.prototype, 'openCursor'), vi.spyOn(IDBObjectStore.prototype, 'getAll')]
  for (let at = 0; at < 60; at++) await ask('never said', count + at)
  expect(reads.map(({ mock }) => mock.calls.length)).toEqual([0, 0])
  vi.restoreAllMocks()
  await ask('text 7', 7)
  expect((await archRead(PEER, 5, 10))!.map(({ text }) => text)).toEqual(['text 5', 'text 6', 'text 8', 'text 9'])
})

test('a call for help that comes sealed for several keys is shown once, and the next one again', () => {
  clearState()
  state.contacts[PEER] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  const words = new TextEncoder().encode('Station')
  for (const mid of ['11'.repeat(8), '11'.repeat(8), '22'.repeat(8), undefined, undefined]) addPanicAlert(PEER, words, mid)
  expect([state.contacts[PEER].messages.map(({ mid }) => mid?.slice(0, 2)), state.contacts[PEER].unread]).toEqual([['11', '22', undefined, undefined], 4])
  // Whoever copied the disk may have sent the first one, and the account lives on with its alert.
  vi.useFakeTimers({ now: Date.now() + 2 * 86_400_000 })
  addPanicAlert(PEER, words, '11'.repeat(8))
  vi.useRealTimers()
  expect(state.contacts[PEER].messages).toHaveLength(5)
})
