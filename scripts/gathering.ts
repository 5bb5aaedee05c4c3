/**
 * `npm run gather` lets five people talk in one group, in five browsers: one says twenty things right after the others came in, then
 * lays a file of 30 MB on the relays and writes ten texts meanwhile. Everybody has to get all of it, in order. It takes some minutes.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { MINUTE_MS } from '../src/base/time.ts'
import { add, addressOf, bubble, foundGroup, joinGroup, talk, write } from '../test/steps.ts'
import { openWorld } from '../test/world.ts'
import { buildFiles } from './deploy.ts'
import { startRelays } from './relays.ts'

const FILE_MB = 30
const folder = process.env['PICTURES']

const home = mkdtempSync(join(tmpdir(), 'zelna-gathering-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const { relays, stop } = await startRelays(join(home, 'relays'), 0)
const world = await openWorld(relays, built)
const began = performance.now()
const tell = (what: string): void => console.log(`${((performance.now() - began) / 1000).toFixed(0).padStart(5)} s  ${what}`)
const picture = async (page: Page, name: string): Promise<void> => {
  if (folder) await page.screenshot({ path: join(folder, `${name}.png`) })
}

/** Fails when somebody lacks one of the texts or has them in another order. */
async function readBy(pages: readonly Page[], texts: readonly string[], waitMs: number): Promise<void> {
  await Promise.all(pages.map((page) => bubble(page, texts.at(-1)!).waitFor({ timeout: waitMs })))
  const last = performance.now()
  for (const page of pages) {
    const read = async (): Promise<string[]> => (await talk(page)).filter((text) => texts.includes(text))
    while ((await read()).length < texts.length && performance.now() - last < MINUTE_MS) await page.waitForTimeout(500)
    const shown = await read()
    if (shown.join() !== texts.join()) throw new Error(`Somebody reads: ${shown.join(', ')}`)
  }
}

/** Made in the page, since its way there from outside is not made for so much. Gives its digest. */
async function pickFile(size: number): Promise<string> {
  const bytes = new Uint8Array(size)
  for (let at = 0; at < size; at += 65_536) crypto.getRandomValues(bytes.subarray(at, at + 65_536))
  const chosen = new DataTransfer()
  chosen.items.add(new File([bytes], 'board.dat'))
  const input = document.querySelector<HTMLInputElement>('#fileInput')!
  input.files = chosen.files
  input.dispatchEvent(new Event('change', { bubbles: true }))
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

try {
  const names = ['anna', 'bert', 'clara', 'david', 'emma']
  const [anna, ...others] = (await Promise.all(names.map((name) => world.person(name)))).map(({ page }) => page) as [Page, ...Page[]]
  const addresses = await Promise.all(others.map(addressOf))
  await addressOf(anna)
  for (const address of addresses) await add(anna, address)
  await foundGroup(anna, 'Chess')
  await Promise.all(others.map((page) => joinGroup(page)))
  tell('all have come in')

  const twenty = Array.from({ length: 20 }, (_, n) => `Move ${n + 1}.`)
  for (const text of twenty) await write(anna, text)
  await readBy(others, twenty, 4 * MINUTE_MS)
  tell('all have read twenty texts in their order')

  const digest = await anna.evaluate(pickFile, FILE_MB * 2 ** 20)
  const ten = Array.from({ length: 10 }, (_, n) => `While it loads ${n + 1}.`)
  for (const text of ten) await write(anna, text)
  await readBy(others, ten, 4 * MINUTE_MS)
  tell('all have read ten texts')
  const card = (page: Page) => page.locator('#log .fcard', { hasText: 'board.dat' })
  await Promise.all(others.map((page) => card(page).waitFor({ timeout: 15 * MINUTE_MS })))
  tell(`all have been given the file of ${FILE_MB} MB`)
  await Promise.all(others.map(async (page) => {
    await card(page).locator('button').click()
    await page.locator('#log .fcard[data-state=here]').waitFor({ timeout: 15 * MINUTE_MS })
    const saving = page.waitForEvent('download')
    await card(page).locator('button').click()
    const saved = readFileSync(await (await saving).path())
    if (createHash('sha256').update(saved).digest('hex') !== digest) throw new Error('Somebody has another file')
  }))
  tell('all have fetched and saved it, byte for byte')
  await picture(others[0]!, 'talk')
} finally {
  await world.end().catch((error: unknown) => console.error(error))
  await stop()
  rmSync(home, { recursive: true, force: true })
}
