/** What somebody with many chats feels while typing: a task of more than 50 ms holds a letter back for a moment. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { b64enc } from '../../src/base/base64.ts'
import { enc } from '../../src/base/bytes.ts'
import { sleep } from '../../src/base/time.ts'
import { coreInit, seal_local } from '../../src/core/index.ts'
import { loadInner, openRecord, parseRecord, stateToInner, syncIdentity } from '../../src/vault/index.ts'
import { acquaint, bubble, write } from '../../test/steps.ts'
import { stored } from '../../test/stored.ts'
import { openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { befriend, chatter } from './stranger.ts'
import { heading, ms, row } from './table.ts'

const CONTACTS = 300
const MESSAGES = 120
const TYPING_MS = 60_000
const LETTER_MS = 90
const ANSWER_MS = 4000

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)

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
  for (let i = 1; i < CONTACTS; i++) befriend(i, chatter(MESSAGES))
  const data = JSON.stringify({ ...record, blob: b64enc(seal_local(secret, enc(stateToInner()))) })
  // More than the key-value store takes: the client leaves no more than the head there, either.
  await stored(page, world.url, { web: JSON.stringify({ ...record, blob: '' }), durable: { ...durable, data } })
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

/** Answers until it is told to stop, as a person would who reads along; gives how many answers arrived. */
function answer(from: Page, to: Page): () => Promise<number> {
  let on = true
  const answering = (async () => {
    let count = 0
    while (on) {
      await sleep(ANSWER_MS)
      await write(from, `Answer ${++count}.`)
    }
    return to.locator('#log .msg.them', { hasText: 'Answer' }).count()
  })()
  return () => {
    on = false
    return answering
  }
}

try {
  const [writer, reader] = (await Promise.all(['writer', 'reader'].map((name) => world.person(name)))).map(({ page }) => page)
  await acquaint(writer!, reader!)
  await fill(writer!)
  await writer!.goto(world.url)
  await writer!.locator('#contacts .contact', { hasText: 'Hi' }).click()
  // What follows a start is over.
  await sleep(10_000)
  await reader!.locator('#text').waitFor()
  const stopAnswers = answer(reader!, writer!)
  const long = await type(writer!)
  const came = await stopAnswers()
  heading(`A minute of typing, sending and receiving, with ${CONTACTS} chats of ${MESSAGES} messages`)
  row('answers that came meanwhile', String(came))
  row('tasks over 50 ms', String(long.length), long.length ? `the longest ${ms(Math.max(...long))}` : '')
} finally {
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
