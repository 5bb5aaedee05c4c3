import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { useLanguage } from '../../base/text.ts'
import { freshClient, friend } from '../../contacts/people.fixture.ts'
import { coreInit } from '../../core/index.ts'
import { loadSelfHeal } from '../../messaging/healing/load.ts'
import { state } from '../../state/state.ts'
import type { ChannelRecord, GroupRecord, Message } from '../../state/types.ts'
import { activeDownloads, idbKeysPrefix, putSealed, setApart, wholeFrame } from '../../store/index.ts'
import { archPutAll } from '../../store/archive.ts'
import { adoptPick, idbDeviceSecret, keys, openRecord, storedRecord, vaultBootPick } from '../../vault/index.ts'
import { storageStats, wipeAllContent } from './content.ts'

const line = (text: string, id?: string): Message => ({ who: 'them', text, ts: 1, id: `m${text}`, ...(id && { file: { id } }) })

beforeAll(async () => {
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  await coreInit()
  useLanguage('en')
})
beforeEach(async () => {
  plugIndexedDB(new IDBFactory())
  device.plug(memoryStore())
  freshClient()
  keys.deviceSecret = keys.vaultKey = await idbDeviceSecret()
  adoptPick(await vaultBootPick())
  const anna = friend().key
  state.contacts[anna] = { name: 'Anna', lastSeen: 1, unread: 1, draft: 'half a', avBlob: 'face', archSeq: 1, messages: [line('secret', 'photo')] }
  state.groups['g'] = { id: 'g', name: 'Club', log: [], roster: [], messages: [line('secret')], unread: 1 } as unknown as GroupRecord
  state.channels['c'] = {
    id: 'c', name: 'News', posts: [{ text: 'secret' }], unread: 1, avatarBlobId: 'cover', archAv: { i: 0, fid: 'fo:c:0', ts: 1 },
  } as unknown as ChannelRecord
  state.fileKey = new Uint8Array(32).fill(7)
  await archPutAll(anna, 0, [line('secret older')])
  for (const id of ['photo', 'photo:1', 'face', 'cover', 'fo:c:0', 'fo:c:1', 'nobody']) await putSealed(id, new Uint8Array(100))
})

it('takes every message and file off the device, and leaves people, groups, channels and their faces', async () => {
  const before = await storageStats()
  expect(await wipeAllContent()).toBe(true)

  expect((await idbKeysPrefix(''))!.sort()).toEqual(['cover', 'face', 'fo:c:0'])
  const after = await storageStats()
  expect(after).toMatchObject({ arch: 0, files: before.files * 3 / 7 })
  const stored = openRecord((await storedRecord())!, keys.vaultKey!)
  expect([stored.includes('secret'), stored.includes('half a'), ...['Anna', 'Club', 'News'].map((name) => stored.includes(name))])
    .toEqual([false, false, true, true, true])
})

it('still sends what was said right before, also if the page dies', async () => {
  const [anna] = Object.values(state.contacts)
  anna!.q = { id: '1', token: '2', pow: false }
  anna!.messages.push({ ...line('On my way'), who: 'me', ts: Date.now(), pending: true })
  expect(await wipeAllContent()).toBe(true)
  loadSelfHeal()
  expect([anna!.messages, state.outbox.map(({ text }) => text)]).toEqual([[], ['On my way']])
})

it('leaves a passed-on post whole that would have to go again should its session be lost', async () => {
  const [anna] = Object.values(state.contacts)
  const p = await setApart(new Uint8Array(3000).fill(8))
  anna!.ctlU = [{ p, n: 1, s: '', t: 1 }]
  // As after a start.
  activeDownloads.clear()
  expect(await wipeAllContent()).toBe(true)
  expect(await wholeFrame(p)).toHaveLength(3000)
})

it('does not call it done while a store has not confirmed it, and remembers what is still to be erased', async () => {
  const real = new IDBFactory()
  plugIndexedDB({ open: (name: string, version: number) => {
    if (name.startsWith('zelna-arch')) throw new Error('no answer')
    return real.open(name, version)
  } } as unknown as IDBFactory)
  expect(await wipeAllContent()).toBe(false)
  expect(state.archGone).toEqual(Object.keys(state.contacts))
})
