/** What a registry of names costs whoever has no name: the same page on relays with one and without, in turns. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../../src/base/time.ts'
import { ORDINARY } from '../../test/chromium.ts'
import { acquaint, bubble, openFirstChat } from '../../test/steps.ts'
import { NAMED, openWorld } from '../../test/world.ts'
import { buildFiles } from '../deploy.ts'
import { heading, median, ms, row } from './table.ts'

const RUNS = 5
const STARTS = 5
/** Nobody closes a page while it still begins. */
const REST_MS = 4000
const TEXTS = 8
const LETTER_MS = 60
/** What a start leaves to do later is over. */
const CALM_MS = 30_000
const IDLE_MS = 30_000

/** As text: the runner adds helpers to functions, and the page does not have them. */
const LOOK = `(function look() {
  const splash = document.getElementById('bootSplash')
  if (document.getElementById('contacts')?.childElementCount && (!splash || splash.style.opacity === '0')) performance.mark('usable')
  else requestAnimationFrame(look)
})()
globalThis.letters = []
addEventListener('keydown', () => {
  const pressed = performance.now()
  requestAnimationFrame(() => setTimeout(() => letters.push(performance.now() - pressed)))
}, true)`

async function start(page: Page): Promise<number> {
  await page.reload()
  await page.waitForFunction(() => performance.getEntriesByName('usable').length)
  return page.evaluate<number>('performance.getEntriesByName("usable")[0].startTime')
}

/** Of the page's own thread, in milliseconds a minute. */
async function idle(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  const busy = async (): Promise<number> => (await session.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value
  const before = await busy()
  await sleep(IDLE_MS)
  return (await busy() - before) * 1000 * 60_000 / IDLE_MS
}

/** From the press until the record with the text is stored. */
async function saved(page: Page, text: string): Promise<number> {
  await page.locator('#text').pressSequentially(text, { delay: LETTER_MS })
  const before = await page.evaluate<string>('localStorage.zelna_v')
  const pressed = performance.now()
  await page.press('#text', 'Enter')
  await page.waitForFunction((version) => localStorage.getItem('zelna_v') !== version, before, { polling: 5 })
  const taken = performance.now() - pressed
  await bubble(page, text).waitFor()
  return taken
}

const home = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }

async function visit(names: boolean): Promise<Record<string, number>> {
  const world = await openWorld({ ...NAMED, names }, built)
  try {
    const look = { flags: ORDINARY, before: [LOOK] }
    const [page, friend] = (await Promise.all(['writer', 'reader'].map((name) => world.person(name, look)))).map(({ page }) => page) as [Page, Page]
    await acquaint(page, friend)
    const starts: number[] = []
    for (let at = 0; at < STARTS; at++) {
      starts.push(await start(page))
      await sleep(REST_MS)
    }
    await openFirstChat(page)
    await sleep(CALM_MS)
    const polling = await idle(page)
    const saves: number[] = []
    for (let at = 0; at < TEXTS; at++) saves.push(await saved(page, `Sentence number ${at}`))
    return { start: median(starts), 'a letter on the screen': median(await page.evaluate<number[]>('letters')), 'a text in the record': median(saves), 'a minute of polling': polling }
  } finally {
    await world.end()
  }
}

try {
  const runs: Record<string, number>[][] = [[], []]
  for (let at = 0; at < 2 * RUNS; at++) runs[at % 2]!.push(await visit(at % 2 === 0))
  heading(`Names, for whoever has none: medians of ${RUNS} runs with a registry, and without one beside them`)
  for (const what of Object.keys(runs[0]![0]!)) {
    const [named, plain] = runs.map((kind) => kind.map((run) => run[what]!).sort((a, b) => a - b)) as [number[], number[]]
    const span = (all: number[]): string => `${ms(all[0]!)} to ${ms(all.at(-1)!)}`
    row(what, ms(median(named)), `without ${ms(median(plain))}; runs from ${span(named)} and from ${span(plain)}`)
  }
} finally {
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
