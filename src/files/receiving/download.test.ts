import { beforeEach, expect, test, vi } from 'vitest'
import { enc, gConcat } from '../../base/bytes.ts'
import { waits } from '../../base/time.ts'
import { coreInit, File2Hash, set_delivery_v2 } from '../../core/index.ts'
import { recordReplaced } from '../../state/news.ts'
import { emptyDevice } from '../../state/device.fixture.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message } from '../../state/types.ts'
import { archForgetMessage, archiveSweep, archRead, gcFiles, idbDelFile, loadFileBytes, loadFileWhole, loadOlder, putSealed } from '../../store/index.ts'
import { archPutAll } from '../../store/archive.ts'
import { run } from '../../state/run.ts'
import { lookAtJobs } from '../../vault/index.ts'
import { fileFrame, MAIL_LINK } from '../frames.ts'
import { f2, loadFiles, savedFiles } from '../records.ts'
import { joinFiles } from '../joints.ts'
import { fileState } from '../state.ts'
import { engine } from '../thread.ts'
import { cancelFetch, fetchFile } from './download.ts'
import { onFileFrame } from './intake.ts'

vi.mock('../../vault/index.ts', async (real) => ({
  ...(await real<object>()), amSecondary: () => false, save() {}, saveSoft() {}, saveAhead: async () => true,
}))

const relays = vi.hoisted(() => ({ live: [] as object[], begins: undefined as (() => Promise<void>) | undefined }))
vi.mock('../thread.ts', async (real) => {
  const { engine } = await real<typeof import('../thread.ts')>()
  const openFetch = async (fm: string): Promise<unknown> => {
    await relays.begins?.()
    return engine.openFetch(fm)
  }
  return { ...(await real<object>()), engine: new Proxy(engine, { get: (real, name) => (name === 'openFetch' ? openFetch : real[name as keyof typeof real]) }) }
})
vi.mock('../relays.ts', async (real) => ({ ...(await real<object>()), fileRelays: () => relays.live }))

const anna = 'a'.repeat(64)
const bytes = new Uint8Array(300_000).fill(7)
let c: Contact
joinFiles()

beforeEach(async () => {
  await coreInit()
  set_delivery_v2(true)
  emptyDevice()
  loadFiles(undefined)
  relays.live = []
  waits.scale = 1
  state.account = new Uint8Array(1)
  run._stateLoaded = true
  c = state.contacts[anna] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
})

/** A message whose file has come piece by piece, and only waits to be put together. */
async function offered(): Promise<Message> {
  const hash = new File2Hash()
  hash.update(bytes)
  const { fid, n } = (await engine.newSend(bytes.length, hash.finish()))!
  const { fm } = (await engine.linkOf(fid, false)) as { fm: string }
  await engine.closeSend(fid)
  const step = Math.ceil(bytes.length / n)
  const day = Uint8Array.of(2, 0, 9)
  for (let i = 0; i < n; i++) await putSealed(`xfer:${fid}:${i}`, gConcat(day, bytes.subarray(i * step, (i + 1) * step)))
  return { who: 'them', ts: Date.now(), id: 'm1', file: { name: 'plan.pdf', mime: 'application/pdf', size: bytes.length }, loc: { fm, id: fid, n } }
}

/** All but the last piece of its file is here. */
async function withoutLast({ loc }: Message): Promise<{ comes(): Promise<unknown> }> {
  const key = `xfer:${loc!['id'] as string}:${(loc!['n'] as number) - 1}`
  const piece = (await loadFileBytes(key))!
  await idbDelFile(key)
  return { comes: () => putSealed(key, piece) }
}

test('a document downloaded from older history is still there when the chat is opened again', async () => {
  await archPutAll(anna, 4, [await offered()])
  Object.assign(c, { archSeq: 5, _archCursor: 5 })
  await loadOlder(anna)
  expect(await fetchFile(c._older![0]!)).toBe(true)
  expect(f2.erases).toHaveLength(1)

  Object.assign(c, { _older: null, _archCursor: 5 })
  await gcFiles()
  await loadOlder(anna)
  expect(await loadFileWhole(c._older![0]!.file!.id!)).toEqual(bytes)
})

test('a file whose link comes once more is not back after its message was deleted', async () => {
  const { file, loc } = await offered()
  const link = fileFrame(MAIL_LINK, new Uint8Array(4), 0, 0, enc(JSON.stringify({ ...file, fm: loc!['fm'] })))
  onFileFrame(anna, link, false, 1)
  expect(c.messages).toHaveLength(1)
  c.messages = []
  onFileFrame(anna, link, false, 2)
  expect(c.messages).toEqual([])
})

test('a download from older history goes on when its chat is closed, and after a start', async () => {
  const m = await offered()
  const piece = await withoutLast(m)
  await archPutAll(anna, 4, [m])
  Object.assign(c, { archSeq: 5, _archCursor: 5 })
  await loadOlder(anna)
  expect(await fetchFile(c._older![0]!)).toBe(false)
  c._older = null
  loadFiles(structuredClone(savedFiles()))

  await piece.comes()
  relays.live = [{}]
  lookAtJobs()
  await vi.waitFor(() => expect(f2.erases).toHaveLength(1))
  c._archCursor = 5
  await loadOlder(anna)
  expect(await loadFileWhole(c._older![0]!.file!.id!)).toEqual(bytes)
})

test('a message that was deleted from older history during its download does not come back', async () => {
  await archPutAll(anna, 4, [await offered()])
  Object.assign(c, { archSeq: 5, _archCursor: 5 })
  await loadOlder(anna)
  await archForgetMessage(anna, c._older![0]!.id, 4)
  expect(await fetchFile(c._older![0]!)).toBe(false)
  Object.assign(c, { _older: null, _archCursor: 5 })
  await loadOlder(anna)
  expect([c._older, f2.erases]).toEqual([[], []])
})

test.each([
  ['all servers were gone for a moment', []],
  ['the servers fell away one after another', [{ key: 'ab', anonCh: { ready: () => false } }]],
])('a download goes on within seconds after a cut: %s', async (_, live) => {
  const m = await offered()
  c.messages = [m]
  const piece = await withoutLast(m)
  relays.live = live
  waits.scale = 0.01
  expect(await fetchFile(m)).toBe(false)

  await piece.comes()
  relays.live = [{}]
  await vi.waitFor(() => {
    lookAtJobs()
    expect(m.file!.id).toBeTruthy()
  })
})

test('a press without a connection shows that the file waits for a server, and a second one calls it off for good', async () => {
  const m = await offered()
  c.messages = [m]
  const piece = await withoutLast(m)
  expect(fileState(m)).toEqual({ kind: 'offered' })
  await fetchFile(m)
  expect(fileState(m)).toEqual({ kind: 'fetching', percent: 83, waits: 'relay' })
  expect(cancelFetch(m)).toBe(true)
  loadFiles(structuredClone(savedFiles()))
  await piece.comes()
  relays.live = [{}]
  lookAtJobs()
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(fileState(m)).toEqual({ kind: 'partial', have: 5, of: 6, wanted: false })
})

test('a press is remembered before its turn comes, and one that was called off can be pressed again at once', async () => {
  const held: (() => void)[] = []
  relays.begins = () => new Promise<void>((go) => held.push(go))
  for (let i = 0; i < 4; i++) c.messages.push(Object.assign(await offered(), { id: `m${i}` }))
  const last = c.messages[3]!
  for (const m of c.messages) void fetchFile(m)
  await vi.waitFor(() => expect(held).toHaveLength(3))
  expect(savedFiles()).toMatchObject({ downloads: { m3: { wanted: true } } })
  cancelFetch(last)
  expect(fileState(last).kind).toBe('offered')
  const again = fetchFile(last)
  expect(fileState(last).kind).toBe('fetching')
  relays.begins = undefined
  for (const go of held) go()
  expect(await again).toBe(true)
})

test('a download goes on where an older version of the page left it', async () => {
  const m = await offered()
  c.messages = [Object.assign(m, { f2w: 1, f2p: 5, f2na: 1 })]
  recordReplaced.emit({ identityChanged: false })
  expect(m).not.toHaveProperty('f2w')
  relays.live = [{}]
  lookAtJobs()
  await vi.waitFor(() => expect(fileState(m).kind).toBe('here'))
  // Some of it had come while the person was invisible.
  expect([f2.erases, f2.downloads]).toEqual([[], {}])
})

test('a file that arrives while its message moves to the archive is not lost', async () => {
  const m = await offered()
  c.messages = [m, ...Array.from({ length: 200 }, (_, i): Message => ({ who: 'them', ts: i, id: `t${i}`, text: 'x' }))]
  await Promise.all([archiveSweep(), fetchFile(m)])
  await archiveSweep()
  const [archived] = (await archRead(anna, 0, 999))!.filter(({ id }) => id === 'm1')
  expect((c.messages.includes(m) ? m : archived)!.file!.id).toBeTruthy()
})
