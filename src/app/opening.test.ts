import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { enc, hex } from '../base/bytes.ts'
import { device, memoryStore } from '../base/device.ts'
import { plugIndexedDB } from '../base/indexed.ts'
import { plugScreens } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { coreInit, seal_local } from '../core/index.ts'
import { keys, vaultBootPick, type VaultPick } from '../vault/index.ts'
import { openStored, shapeOf } from './opening.ts'

const secret = new Uint8Array(32).fill(3)
const sealed = (key: Uint8Array) => hex(seal_local(key, enc('the inner state')))
const found = (raw: string | null): VaultPick => ({ src: 'ls', raw, ver: 1, fileVer: 1, lineage: 'a' })
const unlockFlow = vi.fn(async (record: unknown) => (record ? 'typed' : 'never'))
const uiConfirm = vi.fn(async () => false)

beforeAll(() => coreInit())
beforeEach(() => {
  vi.clearAllMocks()
  device.plug(memoryStore())
  plugScreens({ uiConfirm, toast() {}, uiAlert: async () => {}, uiPrompt: async () => undefined, markDirty() {} })
  keys.deviceSecret = secret
})
const open = (raw: string | null) => openStored(found(raw), unlockFlow)
const record = (fields: object) => JSON.stringify({ enc: 1, ...fields })

test.each([
  [null, 'none'],
  [record({ mode: 'dev', blob: 'ab' }), 'device'],
  [record({ blob: 'ab' }), 'device'],
  [record({ mode: 'pass', salt: 'ab', blob: 'ab' }), 'password'],
  [record({ mode: 'pass', salt: 'ab' }), 'damaged'],
  ['{"account":"ab","contacts":{}}', 'plain'],
  // What cannot be told apart is never taken for an old open record, which the next save would replace.
  ['{"account":"ab","enc":2}', 'damaged'],
  ['{"enc":2,"blob":"ab"}', 'damaged'],
  ['{"enc":1,"blob":"ab', 'damaged'],
  ['[]', 'damaged'],
  ['null', 'damaged'],
])('%s is %s', (raw, kind) => {
  expect(shapeOf(raw).kind).toBe(kind)
})

test('a record opens by itself, or by its owner', async () => {
  expect(await open(record({ mode: 'dev', blob: sealed(secret) }))).toEqual({ kind: 'inner', text: enc('the inner state') })
  expect(await open(record({ mode: 'pass', salt: 'ab', blob: 'ab' }))).toEqual({ kind: 'inner', text: 'typed' })
  expect(uiConfirm).not.toHaveBeenCalled()
})

test('a new account comes of an empty store, or of its owner’s consent, and of nothing else', async () => {
  const foreign = record({ mode: 'dev', blob: sealed(new Uint8Array(32)) })
  expect(await open(null)).toEqual({ kind: 'new', consented: false })
  expect((await open(foreign)).kind).toBe('stopped')
  uiConfirm.mockResolvedValueOnce(true)
  expect(await open(foreign)).toEqual({ kind: 'new', consented: true })
  expect((await openStored({ err: 'io' }, unlockFlow)).kind).toBe('stopped')
  expect(await openStored({ err: 'full' }, unlockFlow)).toEqual({ kind: 'stopped', message: t('boot.full') })
  expect(await openStored({ err: 'corrupt' }, unlockFlow)).toEqual({ kind: 'inner', text: 'never' })
  keys.deviceSecret = null
  for (const raw of [null, foreign]) expect((await open(raw)).kind).toBe('stopped')
})

test('a device that lacks the memory to open a large record offers no reset', async () => {
  const large = hex(seal_local(secret, new Uint8Array(2 ** 20 + 2 ** 15)))
  const { Uint8Array: Bytes } = globalThis
  vi.stubGlobal('Uint8Array', new Proxy(Bytes, {
    construct(target, given: [number]) {
      if (given[0] === 2 ** 20 + 2 ** 15) throw new RangeError('Array buffer allocation failed')
      return Reflect.construct(target, given)
    },
  }))
  const opened = await open(record({ mode: 'dev', blob: large }))
  vi.unstubAllGlobals()
  expect([opened, uiConfirm.mock.calls]).toEqual([{ kind: 'stopped', message: t('unlock.noMemory') }, []])
})

test('a disk that has no room even to open a store asks for room, and says nothing of a lost account', async () => {
  plugIndexedDB({
    open() {
      const request = { error: new DOMException('full disk', 'QuotaExceededError') } as unknown as IDBOpenDBRequest
      queueMicrotask(() => request.onerror!(undefined as never))
      return request
    },
  } as unknown as IDBFactory)
  expect(await openStored(await vaultBootPick(), unlockFlow)).toEqual({ kind: 'stopped', message: t('boot.full') })
  plugIndexedDB(undefined)
})

test('nobody in a shell is told to close a tab', async () => {
  keys.deviceSecret = null
  const said = async () => (await openStored({ err: 'io' }, unlockFlow) as { message: string }).message
  const inBrowser = await said()
  vi.stubGlobal('zelnaShell', { platform: 'android', methods: [] })
  expect([inBrowser, await said()]).toEqual([t('boot.storeUnavail'), t('boot.vaultIo')])
  vi.unstubAllGlobals()
})
