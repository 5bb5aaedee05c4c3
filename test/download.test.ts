// @module-tag long
/** A browser that lets nobody choose a place for a file: the account goes through the page's worker into a download. */
import { randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { statedSize } from './account-file.ts'
import { addressOf, glimpse, press, unlock } from './steps.ts'
import { openWorld, type Person, type World } from './world.ts'

const PASSWORD = 'Carried-Over1'
let world: World
let anna: Person
let file: Buffer

/** While `held` is there, nothing leaves the page any more after the first piece. */
const holdPieces = (): void => {
  const send = MessagePort.prototype.postMessage
  const page = globalThis as { held?: boolean; sent?: number }
  MessagePort.prototype.postMessage = function (this: MessagePort, message: { t?: string }, ...more: never[]) {
    if (message.t === 'chunk' && page.held) page.sent = (page.sent ?? 0) + 1
    if (page.sent! > 1) return
    Reflect.apply(send, this, [message, ...more])
  } as typeof send
}

beforeAll(async () => {
  world = await openWorld()
  anna = await world.person('anna', { language: 'en', before: ['Object.assign(window, { showSaveFilePicker: undefined })', holdPieces] })
  await addressOf(anna.page)
  await anna.page.waitForFunction(() => navigator.serviceWorker.controller !== null)
})
afterAll(() => world.end())

test('an account of many pieces arrives whole', async () => {
  const { page } = anna
  await page.click('#railSaved')
  const files = ['one.dat', 'two.dat', 'three.dat'].map((name) => ({ name, mimeType: 'text/plain', buffer: randomBytes(2 * 2 ** 20) }))
  await page.setInputFiles('#fileInput', files)
  await page.locator('#log .fcard[data-state=here]').nth(2).waitFor()
  await page.locator('#btnExport').dispatchEvent('click')
  for (const id of ['#backA', '#backB']) await page.fill(id, PASSWORD)
  const downloading = page.waitForEvent('download')
  const saved = glimpse(page, '.toast', 'older messages and files. Keep the file on another device, too', () => page.click('#backOk'))
  const download = await downloading
  expect(download.url()).toContain('/__zelna-export/')
  file = await readFile(await download.path())
  await saved
  expect(file.length).toBe(statedSize(file))
  expect(file.length).toBeGreaterThan(6 * 2 ** 20)
})

test('one whose worker dies on the way is not called saved, by the page nor by the browser', async () => {
  const { page } = anna
  await page.evaluate(() => Object.assign(globalThis, { held: true }))
  await page.locator('#btnExport').dispatchEvent('click')
  await page.fill('#backA', PASSWORD)
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('#backOk')])
  await page.waitForFunction(() => (globalThis as { sent?: number }).sent === 2)
  const workers = await page.context().newCDPSession(page)
  await workers.send('ServiceWorker.enable')
  await workers.send('ServiceWorker.stopAllWorkers')
  expect(await download.failure()).toBeTruthy()
  await page.locator('.dialog', { hasText: 'Couldn’t write the account file' }).waitFor()
})

test('a file with a changed start changes nothing, and one that is damaged further on brings the account and says what is missing', async () => {
  const { page } = await world.person('next', { language: 'en' })
  const bring = async (buffer: Buffer): Promise<void> => {
    await page.setInputFiles('#importFile', { name: 'account.zelnabak', mimeType: 'application/octet-stream', buffer })
    await page.fill('#backA', PASSWORD)
    await page.click('#backOk')
  }
  const own = await addressOf(page)
  await press(page, '#btnProfile')
  await page.click('#pfHaveAcc')
  const foreign = Buffer.from(file)
  foreign[foreign.indexOf('"bytes":') + 8]! ^= 1
  await bring(foreign)
  await page.locator('.dialog', { hasText: 'Nothing was changed' }).locator('.btn.primary').click()
  await page.locator('#mTransfer [data-close]').first().click()
  await press(page, '#btnProfile')
  expect(await addressOf(page)).toBe(own)

  await press(page, '#btnProfile')
  await page.click('#pfHaveAcc')
  const damaged = Buffer.from(file.subarray(0, file.length - 2 ** 20))
  damaged[3 * 2 ** 20]! ^= 1
  await bring(damaged)
  const told = page.locator('.dialog', { hasText: 'The file is truncated' })
  expect(await told.innerText()).toMatch(/files: \d+ of \d+[^]*Damaged blocks skipped: 1/)
  await told.locator('.btn.primary').click()
  await unlock(page, PASSWORD)
  await page.click('#railSaved')
  await page.locator('#log .fcard').nth(2).waitFor()
})
