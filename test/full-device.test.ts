// @module-tag long
/** A device without room for a film still has some for what people say. */
import { createHash, randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, bubble, foundGroup, joinGroup, PATIENCE_MS, readBack, writeNotes } from './steps.ts'
import { openWorld, type Person, type World } from './world.ts'

const MB = 2 ** 20
let world: World
let anna: Person
let boris: Person
beforeAll(async () => {
  world = await openWorld()
  ;[anna, boris] = await Promise.all([world.person('anna'), world.person('boris')])
  await acquaint(anna.page, boris.page)
})
afterAll(() => world?.end())

test('on a device with one megabyte left half of a film costs no text and no history, and the film goes on once there is room', async () => {
  const { page } = boris
  const group = page.locator('#contacts .contact', { hasText: 'Family' })
  const friend = page.locator('#contacts .contact', { hasNotText: 'Family' }).first()
  await foundGroup(anna.page, 'Family')
  await joinGroup(page)
  await group.click()
  // More than a full device once left of a group.
  await writeNotes(page, 60)
  const history = () => page.locator('#log .msg.me').count()
  await expect.poll(history).toBe(60)

  await anna.page.locator('#contacts .contact', { hasNotText: 'Family' }).first().click()
  const film = randomBytes(16 * MB)
  await anna.page.setInputFiles('#fileInput', { name: 'film.dat', mimeType: 'application/octet-stream', buffer: film })
  await friend.click()
  const card = (state: string) => page.locator(`#log .msg.them .fcard[data-state=${state}]`)
  await card('offered').waitFor({ timeout: 3 * PATIENCE_MS })

  const device = await page.context().newCDPSession(page)
  const room = (quotaSize?: number) => device.send('Storage.overrideQuotaForOrigin', { origin: world.url, ...(quotaSize && { quotaSize }) })
  await room((await page.evaluate(async () => (await navigator.storage.estimate()).usage!)) + MB)
  // For half a minute the browser goes by the room that it found before.
  await page.waitForTimeout(35_000)
  await card('offered').locator('button').click()
  await card('full').waitFor({ timeout: 3 * PATIENCE_MS })
  const tell = async (person: Person, text: string) => {
    await person.page.fill('#text', `${text} ${'x'.repeat(9000)}`)
    await person.page.press('#text', 'Enter')
    await bubble(person.page, text).waitFor()
  }
  for (let at = 0; at < 6; at++) {
    await tell(boris, `out ${at}`)
    await tell(anna, `in ${at}`)
  }
  await Promise.all([bubble(anna.page, 'out 5').waitFor(), bubble(page, 'in 5').waitFor()])
  await group.click()
  await readBack(page)
  await expect.poll(history).toBe(60)

  await room()
  await friend.click()
  await card('full').locator('button').click()
  await card('here').waitFor({ timeout: 3 * PATIENCE_MS })
  const saving = page.waitForEvent('download')
  await card('here').locator('button').click()
  const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')
  expect(digest(readFileSync(await (await saving).path()))).toBe(digest(film))
}, 15 * PATIENCE_MS)
