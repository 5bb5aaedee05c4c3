import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { sourcePage } from '../../scripts/source-page.ts'
import { openChromium, type Browser } from '../chromium.ts'
import type { Tools } from './page.ts'

declare const tools: Tools

const home = mkdtempSync(join(tmpdir(), 'zelna-media-'))
let server: ViteDevServer
let browser: Browser
let page: Page

beforeAll(async () => {
  server = await createServer({
    cacheDir: join(home, 'vite'), logLevel: 'error', plugins: [sourcePage()], server: { port: 0, hmr: false, watch: null },
  })
  await server.listen()
  browser = await openChromium(join(home, 'browser'))
  page = await browser.context.newPage()
  await page.goto(`${server.resolvedUrls!.local[0]}gallery`)
  await page.addScriptTag({ type: 'module', url: '/test/media/page.ts' })
  await page.waitForFunction('window.tools')
})
afterAll(async () => {
  await browser?.kill()
  await server?.close()
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
})

test('a recording leaves with its length and a frame, of which its container says nothing', async () => {
  const prepared = await page.evaluate(() => tools.preparedRecording())
  expect(prepared).toMatchObject({ vid: 1, w: 320, h: 180, th: expect.stringMatching(/^[\w-]{20,40}$/), clean: true, poster: expect.anything() })
  expect((prepared as { dur: number }).dur).toBeGreaterThan(0.5)
})

test('a photo of a phone held upright arrives upright, and one that needs nothing is left alone', async () => {
  expect(await page.evaluate(() => tools.sentPhotos())).toEqual({
    upright: 'left alone', turned: { clean: true, w: 200, h: 300, red: [true, false] },
  })
})

test('what was made unreadable is one colour a block, marks lie on top, and the file tells nothing', async () => {
  expect(await page.evaluate(() => tools.bakedPhoto())).toEqual({
    block: 1, beside: 2, marked: true, black: [0, 0, 0, 255], name: 'photo-2.jpg', isBaked: true, asFile: 'edited',
  })
})

test('the editor works on an upright photo, and a tile of it leaves its edits alone', async () => {
  expect(await page.evaluate(() => tools.uprightPhoto())).toEqual({
    kind: 'jpeg', srcW: 200, srcH: 300, crop: { x: 0, y: 0, w: 200, h: 300 }, untouched: true, tile: [67, 100], red: [true, false],
  })
})

test('a photo that only a decoder can clean leaves as a clean JPEG', async () => {
  expect(await page.evaluate(() => tools.avifPhoto())).toEqual({ kind: 'jpeg', clean: true, w: 32, h: 32, other: 'none' })
})
