/**
 * `npm run carry` takes an account with 2 GB of files out of one browser and into another, and prints what memory that takes:
 * first into a file that was chosen, then as a download. Its photos have to open afterwards, also those of archived messages and
 * after unnamed files were collected three times, and two friends and the account write to each other. `npm run carry 200` takes
 * 200 MB. Needs room for four times as much on the disk.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, openSync, readSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { chooseOwnFile, statedSize } from '../test/account-file.ts'
import { add, addressOf, bubble, photo, readBack, unlock, write, writeNotes } from '../test/steps.ts'
import { openWorld } from '../test/world.ts'
import { buildFiles } from './deploy.ts'
import { onEnd } from './setting.ts'

/**
 * Without an argument the list is empty and 2048 applies; `200` becomes the number 200.
 */
const [megabytes = 2048] = process.argv.slice(2).map(Number)
const PASSWORD = 'Carried-Over1'
const FRIENDS = ['boris', 'clara']
const COLORS = ['red', 'green', 'blue', 'navy', 'olive', 'teal']
/** Their own names would say when they were taken. */
const PHOTOS = COLORS.map((_color, at) => (at ? `photo-${at + 1}.jpg` : 'photo.jpg'))
const LONG_MS = 30 * 60_000
const MB = 2 ** 20

const home = mkdtempSync(join(tmpdir(), 'zelna-carry-'))
const built = { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) }
const world = await openWorld(3, built)
/**
 * The folder is removed even when closing the world fails, and that failure is still passed on.
 */
const end = async (): Promise<void> => {
  await world.end().finally(() => rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }))
}
// The same cleanup is handed over here and awaited in the `finally` at the end.
onEnd(end)

const began = performance.now()
const tell = (what: string): void => console.log(`${((performance.now() - began) / 1000).toFixed(0).padStart(5)} s  ${what}`)
/**
 * A condition that is not met throws, which leaves the whole run by way of its cleanup. One that
 * is met is printed with the time.
 */
const holds = (met: boolean, what: string): void => {
  if (!met) throw new Error(`Not so: ${what}`)
  tell(what)
}

/** What the page and the whole browser take of this machine while `work` runs, in megabytes. */
async function watched<T>(page: Page, name: string, work: () => Promise<T>): Promise<T> {
  // The session belongs to the browser, not to the page, because the list of processes is the
  // browser's.
  const session = await page.context().browser()!.newBrowserCDPSession()
  const now = async (): Promise<{ page: number; browser: number }> => {
    const { processInfo } = await session.send('SystemInfo.getProcessInfo')
    const sizes = processInfo.map(({ id, type }) => {
      try {
        // `ps` gives kilobytes, so 204,800 become 200 MB.
        return { type, size: Number(execFileSync('ps', ['-o', 'rss=', '-p', String(id)])) / 1024 }
      } catch {
        // A process can end between the listing and this call. `ps` then fails, and the process
        // counts as nothing.
        return { type, size: 0 }
      }
    })
    // Sizes are summed by kind of process. The figure for the page covers all renderers of this
    // browser, so another open page would count in it.
    const all = (kept: (type: string) => boolean): number => Math.round(sizes.filter(({ type }) => kept(type)).reduce((sum, { size }) => sum + size, 0))
    return { page: all((type) => type === 'renderer'), browser: all(() => true) }
  }
  const before = await now()
  // The highest values start from the first measurement, so they can never lie below it, even if
  // the work ends before the next one.
  const most = { ...before }
  let over = false
  const watching = (async () => {
    while (!over) {
      const { page, browser } = await now()
      // Each of the two keeps its own peak, and these may come from different moments.
      Object.assign(most, { page: Math.max(most.page, page), browser: Math.max(most.browser, browser) })
      await new Promise((resolve) => { setTimeout(resolve, 250) })
    }
    // Whoever ends the command takes the browser away from under it.
  })().catch(() => {})
  const from = performance.now()
  try {
    return await work()
  } finally {
    // The last measurement is waited for, also when the work failed, so nothing still changes the
    // numbers while they are printed.
    over = true
    await watching
    const seconds = (performance.now() - from) / 1000
    tell(`${name}: ${seconds.toFixed(0)} s; threads of the page ${before.page} MB before, ${most.page} MB at most; the browser with all its processes ${before.browser} and ${most.browser} MB`)
  }
}

/** Pieces of the account's one large file, as many as are asked for: they lie in the store, and its message names them. */
const fill = (page: Page, wanted: number): Promise<number> => page.evaluate(async (total) => {
  // Opened without a version, the store is taken as it is, so no upgrade is started.
  const open = indexedDB.open('zelna-files')
  const db = await new Promise<IDBDatabase>((done) => (open.onsuccess = () => done(open.result)))
  const names = db.transaction('files').objectStore('files').getAllKeys()
  await new Promise((done) => (names.onsuccess = done))
  // Only a file with a piece `:c1` will do, and the part before the first colon is its id:
  // `abc:c1` gives `abc`. The large file has to be in the store before this runs.
  const id = (names.result as string[]).find((name) => name.endsWith(':c1'))!.split(':')[0]!
  const piece = new Uint8Array(2 ** 20)
  for (let at = 0; at < total; at++) {
    // One call fills at most 65,536 bytes, so a piece of 1 MiB takes 16 of them.
    for (let from = 0; from < piece.length; from += 65_536) crypto.getRandomValues(piece.subarray(from, from + 65_536))
    const put = db.transaction('files', 'readwrite')
    // Numbering from 1000 keeps clear of low-numbered pieces such as `:c1`. For 2048 pieces the
    // names run from `c1000` to `c3047`.
    put.objectStore('files').put(piece, `${id}:c${1000 + at}`)
    // Each piece has its own transaction and is waited for, so only one is under way at a time. A
    // full store aborts it, and that ends the run with an error.
    await new Promise((done, fail) => {
      put.oncomplete = done
      put.onabort = () => fail(put.error ?? new Error('the store is full'))
    })
  }
  db.close()
  return total
}, wanted)

const stored = (page: Page, name: string, store: string): Promise<string[]> => page.evaluate(async ([base, table]) => {
  // Opening one that is not there would make it, and without its table.
  if (!(await indexedDB.databases()).some((one) => one.name === base)) return []
  const open = indexedDB.open(base)
  const db = await new Promise<IDBDatabase>((done) => (open.onsuccess = () => done(open.result)))
  // Only the names are read. The contents, which can be gigabytes, stay where they are.
  const names = db.transaction(table).objectStore(table).getAllKeys()
  await new Promise((done) => (names.onsuccess = done))
  db.close()
  return names.result as string[]
}, [name, store] as const)

/** Settles once unnamed files were collected: one that is laid among the others is gone then. */
const collected = (page: Page): Promise<void> => page.evaluate(async () => {
  const open = indexedDB.open('zelna-files')
  const db = await new Promise<IDBDatabase>((done) => (open.onsuccess = () => done(open.result)))
  const put = db.transaction('files', 'readwrite')
  // No message refers to this name, so the record is one that a collection takes away.
  put.objectStore('files').put(new Uint8Array(40), 'funnamedfile1')
  await new Promise((done) => (put.oncomplete = done))
  for (let there = true; there;) {
    await new Promise((done) => { setTimeout(done, 1000) })
    // Asking for the key gives undefined once the record is gone, without loading it while it is
    // there.
    const found = db.transaction('files').objectStore('files').getKey('funnamedfile1')
    await new Promise((done) => (found.onsuccess = done))
    there = found.result !== undefined
  }
  db.close()
})

/** Every photo of the open chat, also those of archived messages. */
async function photosOpen(page: Page): Promise<void> {
  await page.locator('#log .msg').last().waitFor()
  // Older messages have to be brought into the log first, because the search below only finds
  // images that are in it.
  await readBack(page)
  for (const name of PHOTOS) {
    await page.waitForFunction((alt) => {
      // The photo is found by its file name in the alt text. It is scrolled to on each try, as its
      // place can shift while others load, and a natural width above 0 shows that it was decoded.
      const found = document.querySelector<HTMLImageElement>(`#log img[alt="${alt}"]`)
      found?.scrollIntoView()
      return !!found?.naturalWidth
    }, name, { timeout: 120_000, polling: 500 })
  }
}

/** The chat whose last words these are. */
const openChat = (page: Page, words: string): Promise<void> => page.locator('#contacts .contact', { hasText: words }).click()

async function askForExport(page: Page, first: boolean): Promise<void> {
  // The event is sent straight to the button, so it does not have to be visible.
  await page.locator('#btnExport').dispatchEvent('click')
  // Above 2 GB it asks first.
  await page.locator('.dialog .btn.primary').or(page.locator('#backA')).filter({ visible: true }).first().waitFor({ timeout: LONG_MS })
  // Either the question or the password sheet has appeared by now. If it is not the sheet, the
  // question is agreed to, which leads there.
  if (!(await page.locator('#mBackup.show').count())) await page.locator('.dialog .btn.primary').click()
  // The first export wants the password twice, a later one only once.
  for (const id of first ? ['#backA', '#backB'] : ['#backA']) await page.fill(id, PASSWORD)
}

try {
  const [anna, ...friends] = await Promise.all(['anna', ...FRIENDS].map((name) => world.person(name, { language: 'en' })))
  const [address] = await Promise.all([anna!, ...friends].map(({ page }) => addressOf(page)))
  for (const [at, { page: friend }] of friends.entries()) {
    await add(friend, address!)
    await write(friend, `Hello from ${FRIENDS[at]}`)
    // A chat is found by its last words, so the friend has to write before it can be opened here.
    await openChat(anna!.page, `Hello from ${FRIENDS[at]}`)
    await write(anna!.page, `Hi ${FRIENDS[at]}`)
    // These become the chat's last words, and by them it is found again in the other browser at
    // the end.
    await bubble(friend, `Hi ${FRIENDS[at]}`).waitFor()
  }
  {
    const { page } = anna!
    await page.click('#railSaved')
    // The sizes run from 300 for red to 350 for teal, so the photos differ in more than color.
    await page.setInputFiles('#fileInput', await Promise.all(COLORS.map((color, at) => photo(page, `${color}.jpg`, color, 300 + 10 * at))))
    await page.click('#peSend')
    // Counting starts at 0, so this waits for the sixth image.
    await page.locator('#log img').nth(PHOTOS.length - 1).waitFor()
    // This file provides the id under which `fill` lays its pieces.
    await page.setInputFiles('#fileInput', { name: 'large.dat', mimeType: 'application/octet-stream', buffer: Buffer.alloc(2 * MB, 'large') })
    await page.locator('#log .fcard[data-state=here]').first().waitFor()
    // More than stay in the record: the first ones go to the archive at once.
    await writeNotes(page, 450)
    await bubble(page, 'Note 449').first().waitFor()
    tell('somebody has two friends, photos and notes')
    // Archiving goes on in the background, so the store is asked once a second until it has a
    // first record.
    while (!(await stored(page, 'zelna-arch', 'arch')).length) await page.waitForTimeout(1000)
    // Looked at before the carrying, so that a photo that fails later was lost on the way.
    await photosOpen(page)
    tell('six photos of messages that went to the archive open')
    await fill(page, megabytes)
    tell(`${megabytes} MB of files lie in the store`)
  }

  const { page } = anna!
  await chooseOwnFile(page)
  await askForExport(page, true)
  await page.click('#backOk')
  await page.locator('.dialog .btn.primary').click()
  // The progress has to be seen first. Otherwise the wait for it to be hidden would be met before
  // the export began.
  await page.waitForSelector('#mBkExp.show')
  await watched(page, 'into a chosen file', () => page.waitForSelector('#mBkExp', { state: 'hidden', timeout: LONG_MS }))
  holds(await page.evaluate(() => 'zelna_bk_last' in localStorage), 'it is remembered as a whole copy')
  const chosen = await page.evaluate(async () => {
    const folder = await navigator.storage.getDirectory()
    const file = await (await folder.getFileHandle('account')).getFile()
    // The length of the header stands in bytes 8 to 11, lowest byte first, and the header itself
    // follows as JSON from byte 12. A length of 500 means bytes 12 to 511. Only these slices are
    // read, not the whole file.
    const length = new DataView(await file.slice(8, 12).arrayBuffer()).getUint32(0, true)
    const { size } = JSON.parse(await file.slice(12, 12 + length).text())
    // Removed before the download is made, so that both copies need not lie on the disk together.
    await folder.removeEntry('account')
    return { stated: size as number, size: file.size }
  })
  // Besides matching its header, the file must be larger than the filling alone, which for 200 MB
  // is 209,715,200 bytes. A copy without those pieces would fail here.
  holds(chosen.size === chosen.stated && chosen.size > megabytes * MB, `the file is as long as its header says: ${chosen.size} bytes`)

  // Without the picker the page has to take its other way, a download. That one comes through the
  // service worker, which must control the page by then.
  await page.evaluate(() => Object.assign(globalThis, { showSaveFilePicker: undefined }))
  await page.waitForFunction(() => navigator.serviceWorker.controller !== null)
  await askForExport(page, false)
  const path = await watched(page, 'into a download', async () => {
    // The wait is set up before the press, so that a quick download is not missed.
    const [download] = await Promise.all([page.waitForEvent('download', { timeout: LONG_MS }), page.click('#backOk')])
    if (!download.url().includes('/__zelna-export/')) throw new Error(`not by the worker: ${download.url()}`)
    // The path is given only once the download is complete, so the measuring covers all of it.
    return download.path()
  })
  // The stated size is read from the first MiB alone, as the file is too large to load for that.
  const start = Buffer.alloc(MB)
  readSync(openSync(path, 'r'), start, 0, MB, 0)
  holds(statSync(path).size === statedSize(start), `so is the download: ${statSync(path).size} bytes`)

  const { page: next } = await world.person('next', { language: 'en' })
  await next.click('#pfHaveAcc')
  // The browser gets the path and reads the file itself, so its gigabytes do not pass through this
  // command.
  const session = await next.context().newCDPSession(next)
  const { root } = await session.send('DOM.getDocument')
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: '#importFile' })
  await session.send('DOM.setFileInputFiles', { nodeId, files: [path] })
  await next.fill('#backA', PASSWORD)
  await watched(next, 'into the other browser', async () => {
    await next.click('#backOk')
    await next.waitForSelector('#mUnlock.show', { timeout: LONG_MS })
  })
  // From here on the account is open in one browser only, and the friends' answers can come from
  // nowhere else.
  await anna!.close()

  await unlock(next, PASSWORD)
  await next.click('#railSaved')
  await photosOpen(next)
  tell('all photos open')
  // Taken before the collections, as the list to compare with afterwards.
  const files = await stored(next, 'zelna-files', 'files')
  // Soon after a start, then every five minutes.
  for (let run = 0; run < 3; run++) {
    await next.reload()
    await unlock(next, PASSWORD)
    // The unnamed record has to vanish each time, which proves that a collection took place and
    // was not merely waited for.
    await collected(next)
  }
  const left = await stored(next, 'zelna-files', 'files')
  // The names come in the store's own sorted order, so the joined lists are equal exactly when no
  // name was added or lost.
  holds(left.join() === files.join(), `after three collections all ${files.length} records are there`)
  // A fresh start makes the photos come from the store and not from what the page still held in
  // memory.
  await next.reload()
  await unlock(next, PASSWORD)
  await next.click('#railSaved')
  await photosOpen(next)
  tell('and all photos open')

  await next.click('#railChats')
  for (const [at, { page: friend }] of friends.entries()) {
    await openChat(next, `Hi ${FRIENDS[at]}`)
    // Both directions are tried with each friend, and an arrival is waited for up to ten minutes.
    await write(next, 'From the new device')
    await bubble(friend, 'From the new device').waitFor({ timeout: 10 * 60_000 })
    await write(friend, 'Welcome back')
    await bubble(next, 'Welcome back').waitFor({ timeout: 10 * 60_000 })
  }
  tell('both friends and the account write to each other')
} finally {
  await end()
}
process.exit(0)
