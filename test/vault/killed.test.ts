/*
 * Builds the vault page with Vite, serves it from memory over local HTTP, and drives it in real
 * browsers that are killed while they save. The page fetches /answered after a save that succeeded
 * and before its next change, and the server keeps the highest count per story in `answered`. That
 * record lives in the test process, so it outlasts a kill and is what a reopened profile is
 * measured against. The tests run concurrently on one server, which is why they use separate
 * profile folders and why the counts are kept by story.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { build, type Rollup } from 'vite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { openChromium, type Browser } from '../chromium.ts'
import { PATIENCE_MS } from '../steps.ts'
import type { Tools } from './page.ts'

/** More kills on request: KILLS=100. */
const KILLS = Number(process.env.KILLS ?? 6)
const folder = mkdtempSync(join(tmpdir(), 'zelna-killed-'))
let server: Server
let site: string
/** The last save that each story's page was told to be safe. */
const answered: Record<string, number> = {}

// Nothing is written to disk: the build's output becomes a map from URL path to content. The port
// is chosen by the system, so `site` can be put together only once the server listens.
beforeAll(async () => {
  const built = await build({
    root: import.meta.dirname, configFile: false, logLevel: 'error',
    build: { write: false, target: 'es2022', assetsInlineLimit: 0, rollupOptions: { input: join(import.meta.dirname, 'page.ts') } },
    worker: { format: 'es' },
  }) as Rollup.RollupOutput
  const files = new Map(built.output.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source]))
  const entry = built.output.find((file) => file.type === 'chunk' && file.isEntry)!.fileName
  server = createServer((request, response) => {
    const [path, query] = request.url!.split('?')
    if (path === '/answered') {
      const [story, count] = query!.split('=')
      // The maximum keeps a smaller count that comes in late from lowering what was already
      // promised.
      answered[story!] = Math.max(answered[story!] ?? 0, Number(count))
    }
    const file = files.get(path!)
    // Module scripts need a JavaScript type and streaming WebAssembly needs its own. A path
    // without a file, /answered among them, gets an empty HTML answer.
    response.setHeader('Content-Type', file ? (path!.endsWith('.wasm') ? 'application/wasm' : 'text/javascript') : 'text/html')
    response.end(file ?? (path === '/' ? `<!doctype html><script type="module" src="/${entry}"></script>` : ''))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  site = `http://localhost:${(server.address() as AddressInfo).port}/`
}, 60_000)
afterAll(() => {
  server.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

interface Tab {
  page: Page
  call<K extends keyof Tools>(tool: K, ...args: Parameters<Tools[K]>): Promise<Awaited<ReturnType<Tools[K]>>>
}
/**
 * The story becomes the query that the page sends back with its counts. Without one,
 * location.search is empty and the page fetches "/answered=1", whose path is not /answered, so
 * nothing is counted.
 */
async function openTab(browser: Browser, story = ''): Promise<Tab> {
  const page = await browser.context.newPage()
  await page.goto(`${site}?${story}`)
  await page.waitForFunction('window.tools')
  return {
    page,
    // Functions cannot cross into the page, so the tool's name and arguments are sent and the
    // lookup happens there.
    call: (tool, ...args) => page.evaluate(([name, given]: readonly [string, unknown[]]) =>
      (window as unknown as { tools: Record<string, (...all: unknown[]) => never> }).tools[name]!(...given), [tool, args] as const),
  }
}
const soon = (least: number, most: number) => new Promise((resolve) => setTimeout(resolve, least + Math.random() * (most - least)))

// The last size is more than the key-value store can take.
it.concurrent(`a browser killed ${KILLS} times while it saves never comes back with less than the last answered save`, { tags: 'long', timeout: 120_000 + KILLS * 30_000 }, async () => {
  const profile = join(folder, 'saves')
  let me: string | undefined
  let older = 0
  // Round 0 meets an empty profile, and every later round checks what the kill before it left.
  // With 6 kills asked for, the browser is opened seven times.
  for (let round = 0; round <= KILLS; round++) {
    const browser = await openChromium(profile)
    try {
      const tab = await openTab(browser, 'saves')
      const found = await tab.call('start')
      if ('error' in found) throw new Error(found.error)
      me ??= found.me
      expect(found).toMatchObject({ me, abandoned: 0 })
      // More than the answered count is fine: a save can reach the disk while its report is still
      // on the way.
      expect(found.saves).toBeGreaterThanOrEqual(answered.saves ?? 0)
      older += Number(found.webWasOld)
      // It saves in an endless loop, so the call can end only by failing, as it does when the
      // browser dies. The sizes take turns by round: 1, 200, 5000, then 1 again.
      void tab.call('saveOn', [1, 200, 5000][round % 3]!).catch(() => {})
      await soon(100, 800)
      // A busy machine may not have answered one yet.
      while ((answered.saves ?? 0) <= found.saves) await soon(10, 50)
    } finally {
      await browser.kill()
    }
  }
  // Each round waits for a count above the one it started with, so six kills, in seven rounds,
  // give at least 7.
  expect(answered.saves).toBeGreaterThan(KILLS)
  // Else the test proved nothing: the key-value store alone would have lost saves.
  expect(older).toBeGreaterThan(0)
  console.info(`${KILLS} kills, ${answered.saves} answered saves; the key-value store came back older ${older} times`)
})

it.concurrent('a wiped account stays away after a kill, though the key-value store brings its record back', async () => {
  const profile = join(folder, 'wipe')
  let browser = await openChromium(profile)
  let wiped: string | undefined
  try {
    const tab = await openTab(browser)
    const made = await tab.call('start')
    wiped = 'me' in made ? made.me : undefined
    void tab.call('saveOn', 1).catch(() => {})
    // Long enough for the key-value store to reach the disk by itself.
    await soon(6500, 6500)
    expect(await tab.call('wipe')).toBe(true)
  } finally {
    await browser.kill()
  }
  browser = await openChromium(profile)
  try {
    const tab = await openTab(browser)
    // Proves that the kill did bring the old record back; otherwise the next start would have
    // nothing to resist.
    expect(await tab.page.evaluate(() => localStorage.getItem('zelna'))).not.toBeNull()
    const next = await tab.call('start')
    expect(next).toMatchObject({ found: false })
    expect('me' in next && next.me).not.toBe(wiped)
  } finally {
    await browser.kill()
  }
}, 240_000)

it.concurrent('of two tabs one writes; when it closes, the other goes on with all that it saved', { tags: 'long', timeout: 240_000 }, async () => {
  const browser = await openChromium(join(folder, 'tabs'))
  try {
    const writer = await openTab(browser, 'tabs')
    await writer.call('start')
    const other = await openTab(browser)
    expect(await other.call('start')).toMatchObject({ found: true, readOnly: true })
    void writer.call('saveOn', 1).catch(() => {})
    await expect.poll(() => answered.tabs, { timeout: PATIENCE_MS }).toBeGreaterThan(20)
    expect(await other.call('readOnly')).toBe(true)
    await writer.page.close()
    // Closing the page frees the writer's role, but the other tab learns of it in its own time,
    // hence the poll.
    await expect.poll(() => other.call('readOnly'), { timeout: PATIENCE_MS }).toBe(false)
    expect(await other.call('saves')).toBeGreaterThanOrEqual(answered.tabs!)
    // The beat ticks every 10 ms on the page's own thread, so more than five ticks show that the
    // derivation did not block it.
    const { length, acted } = await other.call('deriveKey')
    expect([length, acted > 5]).toEqual([32, true])
  } finally {
    await browser.kill()
  }
})
