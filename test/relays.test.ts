// @module-tag long
/** People need not know the same relays: these pass on what is laid at them. */
import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { heard, listenIn, onMelody, writeMelody } from './melody.ts'
import { add, addressOf, bubble, openFirstChat, PATIENCE_MS, talk, write } from './steps.ts'
import { openWorld, type Person, type World } from './world.ts'

/** A large one by hand: `FILE_MB=50 npx vitest run test/relays.test.ts` */
const FILE_MB = Number(process.env['FILE_MB'] ?? 2)

/**
 * Two people live in worlds of their own: near is opened with the first relay of network and far
 * with the third. The second relay belongs to neither, and the first test stops it.
 */
let network: World
let near: World
let far: World
let anna: Person
let boris: Person
const home = mkdtempSync(join(tmpdir(), 'zelna-far-'))
/**
 * Indexed like the people: 0 is what Anna's microphone plays and 1 what Boris's plays, so the
 * listener at position `at` must hear entry `1 - at`.
 */
const MELODIES = [[440, 587, 784, 988], [494, 659, 880, 1175]]
beforeAll(async () => {
  network = await openWorld()
  near = await openWorld([network.relays[0]!])
  far = await openWorld([network.relays[2]!])
  // The promised minute is that of the client's own pace.
  const look = (at: number) => ({ stored: { zelna_calls: '1', zelna_test_strangers: '' }, microphone: writeMelody(join(home, `${at}.wav`), MELODIES[at]!), before: [listenIn] })
  ;[anna, boris] = await Promise.all([near.person('anna', look(0)), far.person('boris', look(1))])
})
afterAll(async () => {
  rmSync(home, { recursive: true, force: true })
  // The worlds opened with network's relays end before network itself. The optional call matters
  // when the setup failed halfway and some of the three were never assigned.
  for (const world of [near, far, network]) await world?.end()
})

/** Made in the page, since a driven browser takes no large file from outside. Gives its SHA-256. */
const sendFile = (page: Page, name: string, size: number): Promise<string> => page.evaluate(async ([fileName, length]) => {
  const bytes = new Uint8Array(length)
  // One getRandomValues call fills at most 65,536 bytes. At the default 2 MB that makes 31 calls,
  // the last for the remaining 33,920 bytes, because subarray clamps its end to the array.
  for (let at = 0; at < length; at += 65_536) crypto.getRandomValues(bytes.subarray(at, at + 65_536))
  const chosen = new DataTransfer()
  chosen.items.add(new File([bytes], fileName))
  const input = document.querySelector<HTMLInputElement>('#fileInput')!
  input.files = chosen.files
  // Setting files from a script fires no event, so the page is told by hand.
  input.dispatchEvent(new Event('change', { bubbles: true }))
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
}, [name, size] as const)

test('two people who have no relay in common write to each other and send a file, with the relay between them dead', async () => {
  await network.relays[1]!.stop()
  const [, address] = await Promise.all([addressOf(anna.page), addressOf(boris.page)])
  await add(anna.page, address)
  await write(anna.page, 'Hello')
  // Only Anna adds an address; Boris's contact has to appear by itself from her first message.
  await boris.page.locator('#contacts .contact').first().waitFor()
  await openFirstChat(boris.page)
  await write(boris.page, 'Hi')
  await bubble(anna.page, 'Hi').waitFor()
  for (const text of ['One', 'Two', 'Three']) await write(anna.page, text)
  await bubble(boris.page, 'Three').waitFor()
  // The dash marks what the page's owner wrote, here Boris's own line.
  expect(await talk(boris.page)).toEqual(['Hello', '- Hi', 'One', 'Two', 'Three'])

  const digest = await sendFile(anna.page, 'plans.dat', FILE_MB * 1e6)
  // Patience grows with the size: 20 extra seconds for 2 MB, 500 for 50 MB.
  const patience = { timeout: PATIENCE_MS + FILE_MB * 10_000 }
  const card = boris.page.locator('#log .fcard')
  await card.locator('button').click(patience)
  await boris.page.locator('#log .fcard[data-state=here]').waitFor(patience)
  // Listening starts before the click, or a quick download could be missed. The first click only
  // brought the card to the state "here"; this second one saves the file.
  const saving = boris.page.waitForEvent('download')
  await card.locator('button').click()
  expect(createHash('sha256').update(readFileSync(await (await saving).path())).digest('hex')).toBe(digest)
}, 4 * PATIENCE_MS + FILE_MB * 20_000)

test('the same two talk to each other, each through the relay of their own', async () => {
  await boris.page.click('#chCall')
  await anna.page.locator('#callAccept').click({ timeout: PATIENCE_MS })
  for (const [at, { page }] of [anna, boris].entries()) {
    await page.locator('#callStatus', { hasText: /^\d\d:/ }).waitFor({ timeout: PATIENCE_MS })
    expect(onMelody(MELODIES[1 - at]!, await heard(page, 5))).toMatchObject({ notes: MELODIES[1 - at] })
  }
  await anna.page.click('#callHangup')
  await boris.page.locator('#callOverlay').waitFor({ state: 'hidden' })
}, 3 * PATIENCE_MS)
