/** Runs a module in a page of its own in Chromium and gives what it exports as `figures`. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { openChromium } from '../../test/chromium.ts'
import { servePage } from '../serve.ts'

/** `beside`: files that the page finds next to it. */
export async function figuresInPage<T>(module: string, beside: Record<string, string> = {}): Promise<T> {
  // Source, built page and browser profile all live in here, so one removal at the end clears
  // everything.
  const folder = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
  try {
    writeFileSync(join(folder, 'index.html'), '<!doctype html><title>bench</title><script type="module" src="/page.ts"></script>')
    // The page stores the promise, not its result. `JSON.stringify` quotes the path and escapes
    // any backslashes in it.
    writeFileSync(join(folder, 'page.ts'), `
      import { figures } from ${JSON.stringify(module)}
      window.figures = figures()
    `)
    await build({
      root: folder, configFile: false, logLevel: 'error', worker: { format: 'es' },
      build: { target: 'es2022', outDir: join(folder, 'built'), assetsInlineLimit: 0 },
    })
    // Written after the build, since Vite empties an output folder that lies within its root.
    for (const [name, text] of Object.entries(beside)) writeFileSync(join(folder, 'built', name), text)
    // Port 0 lets the system pick a free one, which is read back for the address below.
    const server = await servePage(join(folder, 'built'), 0)
    const browser = await openChromium(join(folder, 'profile'))
    try {
      const page = await browser.context.newPage()
      await page.goto(`http://localhost:${(server.address() as AddressInfo).port}/`)
      // Waits until the promise has settled; a failure in the page is thrown here.
      return await page.evaluate<T>('window.figures')
    } finally {
      await browser.close()
      server.close()
    }
  } finally {
    // Runs after the browser has closed, as its profile is inside. The retries allow for files
    // that are released late.
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
