/**
 * How long a text is on its way, from the press to the friend's screen, with three relays and a browser for everybody.
 * Nearly all of it is the steady rhythm in which clients send and ask, so that relays learn nothing from the moment.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../../src/base/time.ts'
import { add, addressOf, bubble, write } from '../../test/steps.ts'
import { openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { startRelays } from '../relays.ts'
import { heading, median, quantile, row, seconds } from './table.ts'

const PAIRS = 3
const GUESTS = 4
const LATER_TEXTS = 20
/** Presses fall anywhere in the rhythm: nobody writes at the very moment when a text arrives. */
const pause = (most: number): Promise<void> => sleep(Math.random() * most)

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)

/** Each pair for itself: newcomers write to one of them, then both write on. */
async function pair(number: number): Promise<{ first: number[]; later: number[] }> {
  const [host, friend] = (await Promise.all(['host', 'friend'].map((name) => world.person(`${name} ${number}`)))).map(({ page }) => page)
  const address = await addressOf(host!)
  const first = await Promise.all([friend!, ...Array<undefined>(GUESTS).fill(undefined)].map(async (known, at) => {
    await pause(40_000)
    const guest = known ?? (await world.person(`guest ${number}-${at}`)).page
    await addressOf(guest)
    return firstText(guest, host!, address, `Guest ${at}.`)
  }))
  await host!.locator('#contacts .contact', { hasText: 'Guest 0.' }).click()
  await write(host!, 'Hi')
  await bubble(friend!, 'Hi').waitFor()
  const later: number[] = []
  for (let at = 0; at < LATER_TEXTS; at++) {
    await pause(5000)
    later.push(await travel(host!, friend!, `There ${at}.`))
    await pause(5000)
    later.push(await travel(friend!, host!, `Back ${at}.`))
  }
  return { first, later }
}

async function firstText(from: Page, to: Page, address: string, text: string): Promise<number> {
  await add(from, address)
  const sent = Date.now()
  await write(from, text)
  await to.locator('#contacts .contact', { hasText: text }).waitFor()
  return Date.now() - sent
}

async function travel(from: Page, to: Page, text: string): Promise<number> {
  await from.fill('#text', text)
  const sent = Date.now()
  await from.press('#text', 'Enter')
  await bubble(to, text).waitFor()
  return Date.now() - sent
}

try {
  const pairs = await Promise.all(Array.from({ length: PAIRS }, (_, at) => pair(at + 1)))
  heading('From the press to the friend’s screen')
  for (const [name, times, beside] of [
    ['a first text', pairs.flatMap(({ first }) => first), 'own queues are asked every 20 to 40 s'],
    ['a later text', pairs.flatMap(({ later }) => later), 'one leaves every 1.5 to 2 s, and mail is asked for every 1.5 to 3 s'],
  ] as const) {
    row(`${name}, median of ${times.length}`, seconds(median(times)), beside)
    row(`${name}, 99 of 100`, seconds(quantile(times, 0.99)))
  }
} finally {
  await world.end().finally(stop)
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
