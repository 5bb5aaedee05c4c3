/**
 * Makes the account of somebody who has used Zelna for years, once: `npm run bench old-account`. Other figures live with it and
 * make it themselves where it is missing.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { serialize } from 'node:v8'
import { indexedDB } from 'fake-indexeddb'
import { plugIndexedDB } from '../../src/base/indexed.ts'
import { hex } from '../../src/base/bytes.ts'
import { DAY_MS } from '../../src/base/time.ts'
import { createChannel, subscribeCard } from '../../src/channels/index.ts'
import { account_new, coreInit, randomBytes, set_delivery_v2 } from '../../src/core/index.ts'
import { groupCreate, joinGroups } from '../../src/groups/index.ts'
import { joinMessaging, m2Load } from '../../src/messaging/index.ts'
import { run } from '../../src/state/run.ts'
import { state } from '../../src/state/state.ts'
import type { FileRef, Message } from '../../src/state/types.ts'
import { storeFile } from '../../src/store/index.ts'
import { archPutAll } from '../../src/store/archive.ts'
import { awaitWriterRole, idbDeviceSecret, keys, stateToInner, syncIdentity } from '../../src/vault/index.ts'
import { openChromium } from '../../test/chromium.ts'
import { OLD_ACCOUNT, PHOTOS, type OldAccount } from './old.ts'
import { befriend, chatter } from './stranger.ts'
import { heading, row } from './table.ts'

const PEOPLE = 300
const FACES = 200
const MESSAGES = 120
const OLDER = 240
const GROUPS = 10
const CHANNELS = 20
const YEAR_MS = 365 * DAY_MS

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
/** Pictures that are hard to pack, as photos are. */
async function pictures(count: number, side: number, type: string): Promise<Uint8Array[]> {
  const browser = await openChromium(join(home, `painter-${side}`))
  try {
    const drawn = await browser.context.pages()[0]!.evaluate(async ([many, size, mime]) => {
      const all: string[] = []
      for (let at = 0; at < many; at++) {
        const canvas = Object.assign(document.createElement('canvas'), { width: size, height: size * 3 / 4 })
        const context = canvas.getContext('2d')!
        for (let i = 0; i < 400; i++) {
          context.fillStyle = `hsl(${(at * 47 + i * 13) % 360} ${30 + i % 60}% ${20 + (i * 7) % 60}%)`
          context.beginPath()
          context.arc(Math.random() * size, Math.random() * size, Math.random() * size / 8, 0, 7)
          context.fill()
        }
        all.push(canvas.toDataURL(mime, 0.85).split(',')[1]!)
      }
      return all
    }, [count, side, type] as const)
    return drawn.map((text) => Buffer.from(text, 'base64'))
  } finally {
    await browser.kill()
  }
}

async function everything(name: string, store: string): Promise<[string, Uint8Array][]> {
  const opening = indexedDB.open(name)
  await new Promise((resolve) => { opening.onsuccess = resolve })
  const records = opening.result.transaction(store).objectStore(store)
  const [names, values] = [records.getAllKeys(), records.getAll()]
  await new Promise((resolve) => { values.onsuccess = resolve })
  return names.result.map((key, at) => [String(key), values.result[at]])
}

/** As if it had been said in the year before. */
const older = (): Message[] => chatter(OLDER).map((m, at) => ({ ...m, ts: Date.now() - YEAR_MS + at * (YEAR_MS / OLDER) }))

async function people(): Promise<void> {
  const faces = await pictures(FACES, 256, 'image/webp')
  for (let i = 0; i < PEOPLE; i++) befriend(i, chatter(MESSAGES))
  for (const [at, [key, c]] of Object.entries(state.contacts).entries()) {
    const history = older()
    await archPutAll(key, 0, history)
    c.archSeq = history.length
    const face = faces[at]
    if (face) Object.assign(c, { avOk: true, avBlob: await storeFile(face), avTag: hex(randomBytes(8)), avMime: 'image/webp' })
  }
}

/** The last of 120 messages of one chat. */
async function photos(): Promise<void> {
  const c = Object.values(state.contacts)[1]!
  c.name = PHOTOS.chat
  const taken = await pictures(PHOTOS.count, 1600, 'image/jpeg')
  for (const [at, bytes] of taken.entries()) {
    const m = c.messages.at((at - PHOTOS.count) * 2 - 1)!
    const file: FileRef = { id: (await storeFile(bytes))!, name: `photo-${at}.jpg`, mime: 'image/jpeg', size: bytes.length, w: 1600, h: 1200 }
    Object.assign(m, { text: '', file })
  }
}

function groups(): void {
  const friends = Object.keys(state.contacts)
  for (let at = 0; at < GROUPS; at++) {
    const made = groupCreate(`Group ${at}`, friends.slice(0, at ? 8 : 99))
    if ('err' in made) throw new Error(made.err)
    const g = state.groups[made.id]!
    // All of them have heard of it long ago.
    g.told = Object.fromEntries(g.roster.map((key) => [key, g.log.length]))
    g.words = []
    g.messages = chatter(MESSAGES).map(({ rctr, sctr, st, read, ...m }, ctr) => {
      const from = m.who === 'me' ? state.myKey : g.roster[1 + ctr % (g.roster.length - 1)]!
      return { ...m, from, ctr, lamport: ctr }
    })
    Object.assign(g, { lamport: MESSAGES, sendCtr: MESSAGES })
  }
  state.outFrames = {}
}

function channels(): void {
  for (let at = 0; at < CHANNELS; at++) {
    const id = createChannel(`Channel ${at}`)!
    const { card } = state.channels[id]!
    delete state.channels[id]
    subscribeCard(card)
    const posts = chatter(MESSAGES).map(({ text, ts }, i) => ({ i, ts, text: text!, media: [] }))
    Object.assign(state.channels[id]!, { posts, cursor: MESSAGES, top: MESSAGES - 1 })
  }
}

try {
  await coreInit()
  set_delivery_v2(true)
  plugIndexedDB(indexedDB)
  joinMessaging()
  joinGroups()
  keys.vaultKey = keys.deviceSecret = await idbDeviceSecret()
  state.account = account_new()
  syncIdentity()
  m2Load({ on: Date.now() })
  await awaitWriterRole()
  await people()
  await photos()
  run._stateLoaded = true
  groups()
  channels()
  const made: OldAccount = { inner: stateToInner(), archive: await everything('zelna-arch', 'arch'), files: await everything('zelna-files', 'files') }
  mkdirSync(dirname(OLD_ACCOUNT), { recursive: true })
  writeFileSync(OLD_ACCOUNT, serialize(made))
  heading('An account of some years')
  row('its record', `${(made.inner.length / 1e6).toFixed(1)} MB`, `${made.archive.length} older messages, ${made.files.length} pictures`)
} finally {
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit() // The client's own timers would run on.
