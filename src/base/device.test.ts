import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { memoryStore, type TextStore } from './device.ts'
import { idbDelete, plugIndexedDB } from './indexed.ts'

let browser: TextStore
/** A page that has just been loaded, over what the browser still knows. */
async function start() {
  vi.resetModules()
  const { device, IDB_VALUES } = await import('./device.ts')
  const { plugIndexedDB: plug } = await import('./indexed.ts')
  plug(disk)
  device.plug(browser)
  return { device, IDB_VALUES, had: await device.recall() }
}
const copyOf = (store: TextStore): TextStore => {
  const copy = memoryStore()
  for (let at = 0; at < store.length; at++) copy.setItem(store.key(at)!, store.getItem(store.key(at)!)!)
  return copy
}
let disk: IDBFactory
beforeEach(() => {
  disk = new IDBFactory()
  browser = memoryStore()
})

test('a killed browser forgets nothing that was set, changed or removed, and brings nothing back', async () => {
  browser.setItem('zelna_panic', 'the old one')
  browser.setItem('zelna_theme', 'dark')
  const first = await start()
  await first.device.kept()
  const minutesAgo = copyOf(browser)
  first.device.put('zelna_panic', 'the new one')
  first.device.set('zelna_theme', 'light')
  first.device.set('zelna_theme', 'glass')
  first.device.set('zelna_calls', '1')
  first.device.remove('zelna_calls')
  first.device.set('zelna_v', '7')
  expect(await first.device.kept()).toBe(true)

  browser = minutesAgo
  const { device, had } = await start()
  expect([had, device.get('zelna_panic'), device.get('zelna_theme'), device.get('zelna_calls')]).toEqual([true, 'the new one', 'glass', null])
  // Which record counts is decided elsewhere.
  expect(device.get('zelna_v')).toBeNull()
  expect((await start()).had).toBe(false)
})

test('of two tabs the later change counts, and what only the browser knows stays', async () => {
  const [one, two] = [await start(), await start()]
  one.device.set('zelna_theme', 'dark')
  two.device.set('zelna_theme', 'light')
  await Promise.all([two.device.kept(), one.device.kept()])
  // Written by the page's first script, before anything counts.
  browser.setItem('zelna_fs_os', 'e1')
  const later = await start()
  expect([later.had, later.device.get('zelna_theme'), later.device.get('zelna_fs_os')]).toEqual([false, 'light', 'e1'])
})

test('after a wipe a killed browser brings no setting of the wiped account to the next one', async () => {
  const before = await start()
  before.device.set('zelna_panic', 'of the wiped account')
  await before.device.kept()
  const older = copyOf(browser)
  for (const key of before.device.keys()) before.device.erase(key)
  browser.setItem('zelna_wipe_sw', '1')
  const wiped = copyOf(browser)

  // Its second place could not be deleted at once.
  const between = await start()
  expect(between.device.get('zelna_panic')).toBeNull()
  plugIndexedDB(disk)
  await idbDelete(between.IDB_VALUES)
  between.device.begin()
  between.device.set('zelna_calls', '1')
  await between.device.kept()
  for (const forgotten of [older, wiped]) {
    browser = forgotten
    const { device } = await start()
    expect([device.get('zelna_panic'), device.get('zelna_calls')]).toEqual([null, '1'])
  }
})

test('a disk that refuses a change is no disk that has it, and gets it with the next one', async () => {
  const { device } = await start()
  await device.kept()
  const { IDBObjectStore } = await import('fake-indexeddb')
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError')
  })
  device.set('zelna_panic', 'new')
  expect(await device.kept()).toBe(false)
  put.mockRestore()
  expect(await device.kept()).toBe(true)
})

test('a start that gets no answer from the second place leaves what the browser forgot for the next one', async () => {
  const first = await start()
  await first.device.kept()
  const minutesAgo = copyOf(browser)
  first.device.put('zelna_panic', 'the new one')
  await first.device.kept()
  browser = minutesAgo
  const open = vi.spyOn(disk, 'open').mockImplementation(() => {
    throw new DOMException('', 'UnknownError')
  })
  const silent = await start()
  silent.device.set('zelna_theme', 'light')
  open.mockRestore()
  silent.device.set('zelna_calls', '1')
  await silent.device.kept()
  const { device } = await start()
  expect(['zelna_panic', 'zelna_theme', 'zelna_calls'].map((name) => device.get(name as 'zelna_panic'))).toEqual(['the new one', 'light', '1'])
})

test('a browser that has no room for one more number loses no setting', async () => {
  browser.setItem('zelna_panic', 'set')
  browser.setItem('zelna_theme', 'dark')
  const { setItem } = browser
  browser.setItem = (key, value) => {
    if (key === 'zelna_n') throw new DOMException('', 'QuotaExceededError')
    setItem(key, value)
  }
  await (await start()).device.kept()
  const { device } = await start()
  expect([device.get('zelna_panic'), device.get('zelna_theme')]).toEqual(['set', 'dark'])
})

test('a wipe by a tab that knows of no second place is not undone', async () => {
  const before = await start()
  before.device.set('zelna_panic', 'of the wiped account')
  await before.device.kept()
  browser = memoryStore()
  browser.setItem('zelna_wipe_sw', '1')
  expect((await start()).device.get('zelna_panic')).toBeNull()
})
