import { readFileSync } from 'node:fs'
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { enc, hex, unhex } from '../../base/bytes.ts'
import { idbClear, idbDelete, idbRun, plugIndexedDB } from '../../base/indexed.ts'
import { IDB_FILES } from '../../base/store-names.ts'
import { account_address, coreInit, open_local } from '../../core/index.ts'
import { parseRecord, readInner } from '../../vault/index.ts'
import { openAccount } from '../importing/record.ts'
import { BK_FRAME, BK_STORES } from './format.ts'
import { bkManifest } from './pack.ts'
import { bkOpenHeader, bkProbeFrames, type OpenedHeader } from './read.ts'
import { bkRestore } from './restore.ts'
import { bkWrite, isComplete, type BackupSink } from './write.ts'

const KEY = new Uint8Array(32).fill(5)
const SALT = new Uint8Array(16).fill(6)
const REC = '{"enc":1}'

const put = async (name: 'files' | 'arch', records: Record<string, unknown>) => {
  const { db } = BK_STORES.find((spec) => spec.name === name)!
  await idbRun(db(), name, 'readwrite', (store) => Object.entries(records).forEach(([key, value]) => store.put(value, key)))
}
const held = async (): Promise<Record<string, string>> => {
  const all: Record<string, string> = {}
  for (const { name, db } of BK_STORES) {
    const found = await idbRun<[IDBValidKey[], Uint8Array[]]>(db(), name, 'readonly', (store, give) => {
      const names = store.getAllKeys()
      const values = store.getAll()
      values.onsuccess = () => give([names.result, values.result])
    })
    if (found.ok) found.value![0].forEach((key, at) => {
      const value = new Uint8Array(found.value![1][at]!)
      all[`${name} ${key}`] = `${value.length} ${hex(value.subarray(0, 8))}`
    })
  }
  return all
}
const clear = () => Promise.all(BK_STORES.map(({ name, db }) => idbClear(db(), name)))
const value = (length: number, first = 1) => new Uint8Array(length).fill(first)

/** Whole in memory, as only a test may have it. */
async function write(whileWriting?: (at: number) => unknown) {
  const parts: Uint8Array[] = []
  const sink: BackupSink = {
    tier: 'blob',
    async write(bytes) {
      parts.push(bytes)
      await whileWriting?.(parts.length)
    },
    close: async () => {},
    abort: async () => {},
  }
  const done = await bkWrite(sink, await bkManifest(), REC, KEY.slice(), SALT)
  return { done, parts, file: new Blob(parts as BlobPart[]) }
}
async function restore(file: Blob) {
  const h = await bkOpenHeader(file)
  if (!h.ok) return h
  if (!(await bkProbeFrames(file, h, KEY))) return 'foreign header' as const
  await clear()
  return bkRestore(file, h, KEY.slice())
}

beforeAll(async () => {
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  await coreInit()
})
beforeEach(() => plugIndexedDB(new IDBFactory()))

describe('a backup', () => {
  it('brings every record back as it was, and is as long as it says', async () => {
    const whole = BK_FRAME - 8 - 'fexactly'.length
    await put('files', {
      fexactly: value(whole), fover: value(whole + 4), fsmall: value(3), fempty: value(0), fbuffer: value(9).buffer,
      ...Object.fromEntries(Array.from({ length: 120 }, (_, i) => [`kpieces:c${i}`, value(49_180, i)])),
    })
    await put('arch', { 'a/000000000001': value(700), 'ключ': value(20) })
    const before = await held()
    // Half of a film lies there as handles.
    await put('files', { fsmall: new Blob([value(3)]) })
    const { done, file } = await write()
    expect(file.size).toBe(done.size)
    expect([isComplete(done), done.records]).toEqual([true, 127])
    const result = await restore(file)
    expect(result).toMatchObject({ wrote: 127, failed: 0, walk: { ok: true, chainOk: true, eofOk: true, bad: 0, truncated: false } })
    expect(await held()).toEqual(before)
  })

  it('of nothing is a header and an end', async () => {
    const { file, parts } = await write()
    expect(parts).toHaveLength(2)
    expect(await restore(file)).toMatchObject({ seen: 0, walk: { ok: true, truncated: false } })
  })

  it('keeps its stated length when something is deleted meanwhile, and says so when what came between had no room', async () => {
    const many = (letter: string) => Object.fromEntries(Array.from({ length: 90 }, (_, i) => [`f${letter}${i + 10}`, value(49_000)]))
    await put('files', many('m'))
    const shrunk = await write((at) => at === 2 && idbRun(IDB_FILES(), 'files', 'readwrite', (store) => void store.delete('fm99')))
    expect([shrunk.file.size, isComplete(shrunk.done)]).toEqual([shrunk.done.size, true])
    expect(await restore(shrunk.file)).toMatchObject({ wrote: 89, walk: { truncated: false } })

    const grown = await write((at) => at === 2 && put('files', { ...many('l'), ...many('n'), fm90z: value(900_000) }))
    expect([grown.done.clamped, grown.file.size <= grown.done.size]).toEqual([true, true])
  })

  it('leaves nothing out for a photo that comes while it is written, nor for a message that grows old', async () => {
    const named = (letter: string, at: number) => `${letter}${(1_790_000_000_000 + at).toString(36)}abcdef`
    const film = named('k', 1)
    await put('files', { [named('f', 1)]: value(400_000), [film]: value(90), ...Object.fromEntries([0, 1, 2].map((at) => [`${film}:c${at}`, value(49_180, at)])) })
    await put('arch', { 'a/000000000001': value(700), 'b/000000000001': value(700) })
    const before = await held()
    const { done, file } = await write((at) => at === 1 && Promise.all([
      put('files', { [named('f', 2)]: value(400_000) }), put('arch', { 'a/000000000002': value(700) }),
    ]))
    expect(isComplete(done)).toBe(true)
    await restore(file)
    expect(await held()).toEqual(before)
  })
})

it('gives the older messages back before any file, wherever it was cut off', async () => {
  await put('files', Object.fromEntries(Array.from({ length: 5 }, (_, i) => [`f${i}`, value(700_000, i)])))
  await put('arch', { 'a/000000000001': value(700), 'a/000000000002': value(700) })
  const { parts } = await write()
  await restore(new Blob(parts.slice(0, 2) as BlobPart[]))
  expect(Object.keys(await held()).filter((name) => name.startsWith('arch'))).toHaveLength(2)
  expect(Object.keys(await held()).length).toBeLessThan(7)
})

describe('a damaged one', () => {
  let parts: Uint8Array[]
  beforeEach(async () => {
    await put('files', Object.fromEntries(Array.from({ length: 5 }, (_, i) => [`f${i}`, value(700_000, i)])))
    ;({ parts } = await write())
    expect(parts).toHaveLength(7)
  })
  const flipped = (bytes: Uint8Array, at: number): Uint8Array => bytes.map((byte, i) => (i === at ? byte ^ 1 : byte))
  const digit = (header: Uint8Array): number => header.indexOf('"frames":'.charCodeAt(1), new TextDecoder().decode(header).indexOf('"frames":')) + 8

  it.each([
    ['a changed byte in one frame', () => [...parts.slice(0, 2), flipped(parts[2]!, 500), ...parts.slice(3)], { wrote: 4, walk: { ok: true, bad: 1, chainOk: false, truncated: true } }],
    ['a lost end', () => [...parts.slice(0, 5), parts[5]!.subarray(0, 9)], { wrote: 4, walk: { err: 'cut', truncated: true } }],
    ['an end lost between two frames', () => parts.slice(0, 4), { wrote: 3, walk: { err: 'no-trailer', truncated: true } }],
    ['two frames that changed places', () => [0, 2, 1, 3, 4, 5, 6].map((at) => parts[at]!), 'foreign header'],
    ['two later ones', () => [0, 1, 3, 2, 4, 5, 6].map((at) => parts[at]!), { wrote: 3, walk: { bad: 2, truncated: true } }],
    ['a changed digit in its header', () => [flipped(parts[0]!, digit(parts[0]!)), ...parts.slice(1)], 'foreign header'],
    ['more at its end', () => [...parts, value(1)], { err: 'size' }],
    ['only its first bytes', () => [parts[0]!.subarray(0, 12)], { err: 'hdrlen' }],
  ])('with %s gives what can be proven, or nothing', async (_name, spoiled, outcome) => {
    const result = await restore(new Blob(spoiled() as BlobPart[]))
    if (typeof outcome === 'string') expect(result).toBe(outcome)
    else expect(result).toMatchObject(outcome)
  })
})

describe('a store that fails while it is filled', () => {
  /** `asked` comes before every transaction, with their number on its connection. */
  async function restoreInto(asked: (db: IDBDatabase, count: number) => void) {
    await put('files', Object.fromEntries(Array.from({ length: 5 }, (_, i) => [`f${i}`, value(700_000, i)])))
    const { file } = await write()
    const h = (await bkOpenHeader(file)) as OpenedHeader
    const weak = new IDBFactory()
    const { open } = weak
    weak.open = (...name) => {
      const request = open.apply(weak, name)
      request.addEventListener('success', () => {
        const db = request.result
        const { transaction } = db
        let count = 0
        db.transaction = (...args) => {
          asked(db, ++count)
          return transaction.apply(db, args)
        }
      })
      return request
    }
    plugIndexedDB(weak)
    return bkRestore(file, h, KEY.slice())
  }

  it('ends it when the disk is full, and says why', async () => {
    const result = await restoreInto(() => {
      throw new DOMException('full', 'QuotaExceededError')
    })
    expect(result).toMatchObject({ wrote: 0, fatal: true, err: 'QuotaExceededError', walk: { err: 'cancel' } })
  })

  it('is opened again when the browser closed it', async () => {
    const result = await restoreInto((db, count) => {
      if (count > 1) db.close()
    })
    expect(result).toMatchObject({ wrote: 5, failed: 0, walk: { truncated: false } })
  })

  it.each([
    ['between two writes', 1],
    ['after the last one', 3],
  ])('counts for nothing when the browser threw it away %s', async (_name, moment) => {
    let asked = 0
    const result = await restoreInto((db) => {
      if (++asked !== moment) return
      // The write that begins here still lands.
      queueMicrotask(() => {
        db.close()
        void idbDelete(db.name)
      })
    })
    expect(result).toMatchObject({ wrote: 0, fatal: true, err: 'lost' })
    expect(await held()).toEqual({})
  })
})

/**
 * Written by this version's first release, with a cheap derivation. What opens it may change, its bytes never: somebody may
 * come back after years with nothing but such a file.
 */
it('opens the backup that was stored when the format was new', async () => {
  const file = new Blob([readFileSync(new URL('./account-v4.zelnabak', import.meta.url))])
  const h = (await bkOpenHeader(file)) as OpenedHeader
  const opened = await openAccount(parseRecord(h.j.zelna)!, 'Sample-Pass1')
  if ('err' in opened) throw new Error(opened.err)
  readInner(opened.inner)
  const { account, fileKey, contacts } = JSON.parse(opened.inner)
  expect([account_address(unhex(account)).length > 20, Object.keys(contacts)]).toEqual([true, ['a'.repeat(64)]])
  expect(await bkProbeFrames(file, h, opened.key)).toBe(true)
  expect(await bkRestore(file, h, opened.key)).toMatchObject({ wrote: 3, walk: { truncated: false } })
  const photo = await idbRun<Uint8Array>(IDB_FILES(), 'files', 'readonly', (store, give) => {
    const request = store.get('fsample001')
    request.onsuccess = () => give(request.result)
  })
  expect(photo.ok && open_local(unhex(fileKey), photo.value!)).toEqual(enc('a photo'))
})
