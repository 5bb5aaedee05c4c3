/** What somebody with many chats feels while typing: a task of more than 50 ms holds a letter back for a moment. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../../src/base/time.ts'
import { add, addressOf, bubble, openFirstChat, write } from '../../test/steps.ts'
import { openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { moveIn, slowDown, SLOWER } from './old.ts'
import { heading, ms, row } from './table.ts'

const TYPING_MS = 60_000
const LETTER_MS = 90
const ANSWER_MS = 4000

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)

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
  await moveIn(writer!, world.url)
  await writer!.goto(world.url)
  await add(writer!, await addressOf(reader!))
  await write(writer!, 'Hello')
  await openFirstChat(reader!)
  await write(reader!, 'Hi')
  await bubble(writer!, 'Hi').waitFor()
  await slowDown(writer!)
  await writer!.locator('#contacts .contact', { hasText: 'Hi' }).click()
  // What follows a start is over.
  await sleep(10_000)
  await reader!.locator('#text').waitFor()
  const stopAnswers = answer(reader!, writer!)
  const long = await type(writer!)
  const came = await stopAnswers()
  heading(`A minute of typing, sending and receiving with an account of some years, the processor slowed ${SLOWER} times`)
  row('answers that came meanwhile', String(came))
  row('tasks over 50 ms', String(long.length), long.length ? `the longest ${ms(Math.max(...long))}` : '')
} finally {
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
