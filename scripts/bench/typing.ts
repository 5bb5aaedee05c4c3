/** What somebody with many chats feels while typing: a task of more than 50 ms holds a letter back for a moment. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { b64enc } from '../../src/base/base64.ts'
import { enc, hex } from '../../src/base/bytes.ts'
import { sleep } from '../../src/base/time.ts'
import { coreInit, randomBytes, seal_local } from '../../src/core/index.ts'
import type { Message } from '../../src/state/types.ts'
import { loadInner, openRecord, parseRecord, stateToInner, syncIdentity } from '../../src/vault/index.ts'
import { acquaint, bubble } from '../../test/steps.ts'
import { stored } from '../../test/stored.ts'
import { openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { befriend } from './stranger.ts'
import { heading, ms, row } from './table.ts'

const CONTACTS = 100
const MESSAGES = 120
const TYPING_MS = 60_000
const LETTER_MS = 90

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)

const message = (at: number): Message => ({
  who: at % 2 ? 'me' : 'them', text: 'увидимся завтра у метро '.slice(0, 8 + (at * 7) % 17).repeat(2), ts: Date.now() - 1e9 + at * 1e4,
  id: `m${at}`, mid: hex(randomBytes(8)), ...(at % 2 ? { sctr: at, st: 2, read: true } : { rctr: at }),
})

/** Puts the made-up chats beside the real one. */
async function fill(page: Page): Promise<void> {
  // The runner adds this helper to functions, and the page does not have it.
  await page.addInitScript('globalThis.__name = (named) => named')
  const { durable } = await stored(page, world.url)
  const secret = Uint8Array.from(await page.evaluate(() => new Promise<number[]>((resolve) => {
    const opening = indexedDB.open('zelna-kv')
    opening.onsuccess = () => {
      const reading = opening.result.transaction('kv').objectStore('kv').get('devsecret')
      reading.onsuccess = () => resolve([...reading.result])
    }
  })))
  await coreInit()
  const record = parseRecord(durable.data)!
  loadInner(openRecord(record, secret))
  syncIdentity()
  for (let i = 1; i < CONTACTS; i++) befriend(i, Array.from({ length: MESSAGES }, (_, at) => message(at)))
  const data = JSON.stringify({ ...record, blob: b64enc(seal_local(secret, enc(stateToInner()))) })
  await stored(page, world.url, { web: data, durable: { ...durable, data } })
}

/** Types and sends, and gives how long each task took that can be felt. */
async function type(page: Page): Promise<number[]> {
  await page.evaluate(() => {
    const long: number[] = []
    Object.assign(window, { long })
    new PerformanceObserver((list) => long.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' })
  })
  const until = Date.now() + TYPING_MS
  for (let at = 1; Date.now() < until; at++) {
    const text = `Sentence number ${at}, a little longer.`
    await page.locator('#text').pressSequentially(text, { delay: LETTER_MS })
    await page.press('#text', 'Enter')
    await bubble(page, text).waitFor()
  }
  return page.evaluate(() => (window as never as { long: number[] }).long)
}

try {
  const [writer, reader] = (await Promise.all(['writer', 'reader'].map((name) => world.person(name)))).map(({ page }) => page)
  await acquaint(writer!, reader!)
  await fill(writer!)
  await writer!.goto(world.url)
  await writer!.locator('#contacts .contact', { hasText: 'Hi' }).click()
  // What follows a start is over.
  await sleep(10_000)
  const long = await type(writer!)
  heading(`A minute of typing and sending, with ${CONTACTS} chats of ${MESSAGES} messages`)
  row('tasks over 50 ms', String(long.length), long.length ? `the longest ${ms(Math.max(...long))}` : '')
} finally {
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
