import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { device, memoryStore } from '../../base/device.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { useLanguage } from '../../base/text.ts'
import { DAY_MS } from '../../base/time.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { IncomingTransfer } from '../../state/types.ts'
import { idbKeysPrefix } from '../../store/index.ts'
import { keys } from '../../vault/index.ts'
import { fileFrame, randFid } from '../frames.ts'
import { takeFrame } from './incoming.ts'
import { DATA, FILE_CHUNK, META } from './pieces.ts'
import { sweepIncomingFiles } from './transfers.ts'

const ANNA = 'a'.repeat(64)
let fid: Uint8Array
const piece = (at: number): Promise<void> => takeFrame(ANNA, fileFrame(DATA, fid, at, 3, new Uint8Array(FILE_CHUNK)), false, at + 2)
const told = (): unknown[] => state.contacts[ANNA]!.messages.map(({ who, text }) => [who, text])
const half = (): IncomingTransfer => Object.values(state.incomingFiles)[0]!

beforeEach(async () => {
  await coreInit()
  useLanguage('en')
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  plugIndexedDB(new IDBFactory())
  device.plug(memoryStore())
  clearState()
  keys.vaultKey = new Uint8Array(32)
  state.account = new Uint8Array(1)
  state.contacts[ANNA] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  fid = randFid()
  await takeFrame(ANNA, fileFrame(META, fid, 3, 0, enc(JSON.stringify({ name: 'cat\u202egpj.exe', size: 100_000 }))), false, 1)
  await piece(0)
})

test.each<[string, () => void]>([
  ['a day after its last piece', () => (half().ts -= DAY_MS + 1)],
  ['once what came later was read and a piece is still missing', () => {
    half().ts -= 16_000
    state.recvCursor[ANNA] = 9
  }],
])('half a file is given up %s: told once, and nothing of it comes back', async (_when, time) => {
  sweepIncomingFiles()
  expect(told()).toEqual([])
  time()
  sweepIncomingFiles()
  await vi.waitFor(() => expect(told()).toEqual([['sys', '“cat gpj.exe” did not arrive in full. Ask for it to be sent again']]))
  await piece(1)
  expect([state.incomingFiles, await idbKeysPrefix('xfer:')]).toEqual([{}, []])
})
