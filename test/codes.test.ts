// @module-tag long
/** What passes from one screen to another device's camera: a file without any network, and the account itself. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { film } from './film.ts'
import { chanceFrom } from './seeded.ts'
import { addressOf, PATIENCE_MS, press, setPassword, unlock, wired } from './steps.ts'
import { openWorld, PHONE, type Person, type World } from './world.ts'

/**
 * The photo is about this large; PHOTO_KB asks for another size.
 */
const KB = Number(process.env.PHOTO_KB ?? 20)
const KILLS = Number(process.env.KILLS ?? 2)
const PASSWORD = 'Podsolnuh-7'
/** When the power goes. SEED=… draws the same moments again. */
const seed = Number(process.env.SEED) || Date.now() % 1_000_000
const chance = chanceFrom(seed)

const home = mkdtempSync(join(tmpdir(), 'zelna-film-'))
let world: World
let old: Person
let fresh: Person
beforeAll(async () => {
  // The new device films from a file. The film is written later, by the tests, and has to be there
  // before the camera is opened.
  world = await openWorld(1)
  ;[old, fresh] = await Promise.all([world.person('old', { size: PHONE }), world.person('new', { camera: join(home, 'film.mjpeg') })])
})
afterAll(async () => {
  await world.end()
  rmSync(home, { recursive: true, force: true })
})

/** Codes are for when there is no network: what cleans a photo, shows and reads them is loaded ahead. */
const readyForCodes = (page: Page): Promise<unknown> => page.waitForFunction(() => {
  // The import map lists the built modules by their full paths, so the three that are needed are
  // found there by the beginning of their names.
  const { integrity } = JSON.parse(document.querySelector('script[type=importmap]')!.textContent) as { integrity: Record<string, string> }
  const loaded = performance.getEntriesByType('resource').filter((entry) => (entry as PerformanceResourceTiming).responseEnd > 0)
  return Object.keys(integrity).filter((path) => /\/(prepare|streams\.view|qr)-/.test(path))
    .every((path) => loaded.some(({ name }) => name.endsWith(path)))
})

test(`a photo of ${KB} KB crosses between two devices without a network`, async () => {
  await Promise.all([addressOf(old.page), addressOf(fresh.page)])
  // Has to come before the network is cut: a module that was not loaded by then could not be
  // fetched any more.
  await Promise.all([readyForCodes(old.page), readyForCodes(fresh.page)])
  await Promise.all([old, fresh].map(({ page }) => page.context().setOffline(true)))
  // Of noise, which nothing makes smaller: about a byte for each dot.
  const drawn = Buffer.from(await old.page.evaluate((kb) => {
    // One dot for each byte wanted: 20 KB are 20480, whose root is 143.1, so the side is 144.
    const side = Math.ceil(Math.sqrt(kb * 1024))
    const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side })
    const pen = canvas.getContext('2d')!
    const noise = pen.createImageData(side, side)
    let state = 7
    // A small generator with a fixed start gives the same noise on each run. From 7 it goes to
    // 20066, whose low byte is 98. Each fourth byte is the opacity and stays at 255 without moving
    // the generator on.
    noise.data.forEach((_, at) => { noise.data[at] = at % 4 === 3 ? 255 : (state = (state * 1103 + 12345) % 65521) & 0xff })
    pen.putImageData(noise, 0, 0)
    return canvas.toDataURL('image/jpeg', 0.8).split(',')[1]!
  }, KB), 'base64')
  // A camera's own words behind the first mark: they stay at home.
  const photo = Buffer.concat([drawn.subarray(0, 2), Buffer.from('\xff\xfe\0\x0aAt home!', 'latin1'), drawn.subarray(2)])

  // The settings, which listen there, come a moment after what shows codes.
  await expect.poll(async () => {
    // Ten presses in each round, and further rounds until the button appears, because presses made
    // before the settings listen are lost.
    for (let tap = 0; tap < 10; tap++) await press(old.page, '#aboutTitle')
    return old.page.locator('#ftSend').isVisible()
  }).toBe(true)
  // The wait for the file chooser begins before the click that opens it.
  const chooser = old.page.waitForEvent('filechooser')
  await old.page.click('#ftSend')
  await (await chooser).setFiles({ name: 'Дача.jpg', mimeType: 'image/jpeg', buffer: photo })
  await old.page.waitForSelector('#mFileQR.show')
  // A busy machine films some codes twice, and some torn.
  await film(old.page, join(home, 'film.mjpeg'), Math.ceil((photo.length / 600) * 3.5) + 10)
  await old.page.click('#fqDone')

  // By now the film is complete, and the new device's camera plays it from the file.
  await press(fresh.page, '#ftRecv')
  await fresh.page.waitForSelector('#mImportCam.show')
  await fresh.page.waitForSelector('#mImportCam', { state: 'hidden', timeout: 2 * PATIENCE_MS })
  await fresh.page.locator('#railSaved').click()
  await fresh.page.locator('#log img[src^="blob:"]').first().waitFor()
  // What a page returns crosses over as JSON-like data, so the bytes of the picture travel as
  // base64.
  const arrived = await fresh.page.evaluate(async () => {
    const src = document.querySelector<HTMLImageElement>('#log img[src^="blob:"]')!.src
    const bytes = new Uint8Array(await (await fetch(src)).arrayBuffer())
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''))
  })
  // From the first quantisation table on, which is where FF DB stands in a JPEG. The header before
  // it may change when the photo is cleaned; the picture itself may not.
  const picture = (bytes: Buffer): Buffer => bytes.subarray(bytes.indexOf(Buffer.from([0xff, 0xdb])))
  const came = Buffer.from(arrived, 'base64')
  expect([picture(came).equals(picture(photo)), came.includes('At home!')]).toEqual([true, false])
  // The tests that follow move an account and use the same two devices, with a network.
  await Promise.all([old, fresh].map(({ page }) => page.context().setOffline(false)))
}, 900_000)

const isRetired = (page: Page): Promise<boolean> => page.locator('#migBanner').evaluate((banner) => banner.classList.contains('show'))

/** After a power cut, opened as its owner would. */
async function restart(person: Person): Promise<Page> {
  // Works for an account that has a password: it waits for the lock and opens it, and would wait
  // in vain without one.
  await person.kill()
  const page = await person.open()
  await page.waitForSelector('#mUnlock', { state: 'visible' })
  await unlock(page, PASSWORD)
  await page.waitForSelector('#mUnlock', { state: 'hidden' })
  await wired(page)
  return page
}

/**
 * Returns as soon as the password is given, without waiting for the codes: the callers either wait
 * for them or cut the power meanwhile.
 */
async function showAccount(page: Page): Promise<void> {
  await press(page, '#btnMoveOut')
  await page.fill('#backA', PASSWORD)
  await page.click('#backOk')
}

test('however often the old device loses its power while an account moves, a code that was seen is the end of it there', async () => {
  // Without a password there would be no lock after a restart, and nothing to confirm the move
  // with.
  await setPassword(old.page, PASSWORD)
  // Makes a retired device live again, so that the next round starts from the same state.
  const comeBack = async (page: Page): Promise<void> => {
    await press(page, '#migReactivate')
    await page.locator('.dialog .btn.danger').click()
    await expect.poll(() => isRetired(page)).toBe(false)
  }
  // How long it takes here and now: the cuts fall on all of it, and a little later.
  const began = Date.now()
  // One undisturbed round, to measure the time from the press to the first code.
  await showAccount(old.page)
  await old.page.waitForSelector('#mExportQR.show')
  const tookMs = Date.now() - began
  await old.page.click('#exCancel')
  await old.page.locator('.dialog .btn.primary').click()
  await comeBack(old.page)

  let live = 0
  for (let kill = 0; kill < KILLS; kill++) {
    await showAccount(old.page)
    // The power cut ends this wait with an error. It becomes false here, so that no rejection is
    // left unhandled after the race.
    const shown = old.page.waitForSelector('#mExportQR.show').then(() => true, () => false)
    // Between nothing and 1.4 times the measured time: if that was 2000 ms, a draw of 700 cuts
    // after 1400 ms.
    const cut = new Promise<false>((resolve) => { setTimeout(resolve, (chance.below(1400) / 1000) * tookMs, false) })
    const seen = await Promise.race([shown, cut])
    const page = await restart(old)
    const retired = await isRetired(page)
    // A code that was on the screen may have been filmed, so the device must be retired after the
    // cut. Without one both states are allowed, and the device is merely made ready for the next
    // round.
    if (seen) expect(retired).toBe(true)
    if (retired) await comeBack(page)
    else live++
  }
  // The seed is printed so that a run can be played again with the same draws.
  console.log(`SEED=${seed}: ${KILLS} power cuts of the old device: ${live} before it had stopped`)
}, 1_800_000)

test('however often the new device loses its power, it has its own account or the moved one, and the old device stays retired', async () => {
  await showAccount(old.page)
  await old.page.waitForSelector('#mExportQR.show')
  // Filmed once, while the codes are on the screen. The new device reads this same film in each of
  // its attempts.
  await film(old.page, join(home, 'film.mjpeg'), 60)
  await old.page.click('#exDone')
  // Nobody here knows whether the account arrived: what shines erases nothing.
  await old.page.click('#mRetire .btn.primary')
  const address = async (page: Page): Promise<string> => {
    await press(page, '#btnProfile')
    return addressOf(page)
  }
  // The beginning of the address is enough to tell the two accounts apart.
  const moved = (await address(old.page)).slice(0, 20)

  let arrived = false
  // The first KILLS attempts are cut, the later ones run undisturbed. With two: attempts 0 and 1
  // lose their power, attempt 2 may finish. An account that arrived despite a cut ends the loop
  // early.
  for (let kill = 0; !arrived; kill++) {
    const { page } = fresh
    await press(page, '#btnMoveIn')
    await page.locator('.dialog .btn.danger').click({ timeout: 2 * PATIENCE_MS })
    await page.fill('#backA', PASSWORD)
    await page.click('#backOk')
    if (kill < KILLS) {
      await new Promise((resolve) => { setTimeout(resolve, chance.below(8000)) })
      await fresh.kill()
      await fresh.open()
    }
    // Read again from the person, as the page taken at the top of the round died with its browser.
    const after = fresh.page
    // The new device never had a password of its own, so a lock means that the moved account is
    // there. After a cut its absence is a fair result and 20 seconds settle it; the last attempt
    // gets the full patience.
    const locked = after.waitForSelector('#mUnlock.show', { timeout: kill < KILLS ? 20_000 : PATIENCE_MS }).then(() => true, () => false)
    arrived = await locked
    if (arrived) await unlock(after, PASSWORD)
    await after.waitForSelector('#mUnlock', { state: 'hidden' })
    await wired(after)
    // The address must agree with the lock: the moved one behind a lock, another one without. In
    // neither case may the new device count as retired.
    expect([(await address(after)).startsWith(moved), await isRetired(after)]).toEqual([arrived, false])
  }
  // Nothing that the new device went through may wake the old one, not even another power cut
  // there.
  expect(await isRetired(await restart(old))).toBe(true)
}, 1_800_000)
