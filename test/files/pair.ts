/** Two people who know each other, on pages that run from their sources: so a test can use what has no screen of its own. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { createServer } from 'vite'
import { flagsFor } from '../../scripts/flags.ts'
import { startRelays } from '../../scripts/relays.ts'
import { sourcePage } from '../../scripts/source-page.ts'
import { openChromium } from '../chromium.ts'
import { acquaint, PATIENCE_MS } from '../steps.ts'

export async function openPair(): Promise<{ anna: Page; bert: Page; relays: Awaited<ReturnType<typeof startRelays>>['relays']; end(): Promise<void> }> {
  const home = mkdtempSync(join(tmpdir(), 'zelna-pair-'))
  const { lines, relays, stop } = await startRelays(join(home, 'relays'), 0)
  const server = await createServer({
    cacheDir: join(home, 'vite'), logLevel: 'error', plugins: [sourcePage(flagsFor(lines))],
    server: { port: 0, hmr: false, watch: null },
  })
  await server.listen()
  const browsers = await Promise.all(['anna', 'bert'].map((name) => openChromium(join(home, name))))
  const [anna, bert] = await Promise.all(browsers.map(async ({ context }) => {
    const page = await context.newPage()
    page.setDefaultTimeout(PATIENCE_MS)
    // The runner adds this helper to functions, and the page does not have it.
    await page.addInitScript(`
      globalThis.__name = (named) => named
      localStorage.zelna_test_dialogs = localStorage.zelna_test_onboard = '1'
    `)
    await page.goto(server.resolvedUrls!.local[0]!)
    return page
  })) as [Page, Page]
  await acquaint(anna, bert)
  for (const page of [anna, bert]) await openTools(page)
  return {
    anna, bert, relays,
    async end() {
      await Promise.all(browsers.map((browser) => browser.kill()))
      await server.close()
      await stop()
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** Again after each reload. */
export async function openTools(page: Page): Promise<void> {
  await page.addScriptTag({ type: 'module', url: '/test/files/page.ts' })
  await page.waitForFunction('window.files')
}
