/** One voice and its readers, who share no relay with it and are on no list. */
import { randomBytes } from 'node:crypto'
import { cpSync, readFileSync, rmSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { mp4 } from './films.ts'
import { add, addressOf, bubble, follow, online, PATIENCE_MS, publish, write } from './steps.ts'
import { openWorld, PHONE, type Person, type RelayHouse, type World } from './world.ts'

/** Of two million bytes, from the press to the reader. */
const FILE_MS = 180_000

/**
 * The worlds have separate relays: the owner and later the friend live in this one, the reader in
 * the other.
 */
let there: World
let here: World
/**
 * Not fixed for the whole run: the test with the old copy of the profile opens the browser again
 * and puts the new page here, and the tests after it go on with that one.
 */
let owner: Page
let reader: Page
let address: string
/** Of the channel. */
let link: string
// Four relays are started once and then shared out: the first three go to the owner's world, the
// fourth to the reader's. So whatever the reader gets has crossed from one set to the other.
beforeAll(async () => {
  const world = await openWorld(4)
  there = await openWorld(world.relays.slice(0, 3))
  here = await openWorld(world.relays.slice(3))
  ;[owner, reader] = await Promise.all([there.person('owner'), here.person('reader', { size: PHONE })])
    .then((people) => people.map(({ page }) => page)) as [Page, Page]
  ;[address] = await Promise.all([owner, reader].map(addressOf)) as [string, string]
})
// Either world may be unset here if the setup failed on the way, hence the question marks.
afterAll(async () => {
  await there?.end()
  await here?.end()
})

/** What was said in the end. */
const row = ['The ferry leaves at nine', 'Look at the new pier', expect.stringMatching(/^The old pier/), 'From Monday on', 'Storm tonight', 'All is calm']

/**
 * Draws thirty upright stripes, 40 dots wide, and gives the JPEG as bare base64. The hue is a
 * quarter of the position: the stripe at 400 gets 100, the last one, at 1160, gets 290.
 */
const photo = (page: Page): Promise<string> => page.evaluate(() => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 1200, height: 800 })
  const context = canvas.getContext('2d')!
  for (let x = 0; x < 1200; x += 40) {
    context.fillStyle = `hsl(${x / 4} 60% 55%)`
    context.fillRect(x, 0, 40, 800)
  }
  // A data URL is a header, a comma and the base64; Buffer.from wants what follows the comma.
  return canvas.toDataURL('image/jpeg').split(',')[1]!
})

// Founds the channel and sets the link that the later tests rely on, so the tests here run in
// their order and not one by one.
test('a channel is founded by the plus, followed by its link, and read from another relay, with its photos', async () => {
  link = await publish(owner, 'Harbour News')
  await write(owner, 'The ferry leaves at nine')

  await follow(reader, link)
  await bubble(reader, 'The ferry leaves at nine').waitFor({ timeout: PATIENCE_MS })
  // A reader has no field to write in. This is asked after the first post has come, when the
  // channel is certainly on the screen.
  expect(await reader.locator('#text').isVisible()).toBe(false)

  await owner.fill('#text', 'Look at the new pier')
  await owner.setInputFiles('#fileInput', { name: 'pier.jpg', mimeType: 'image/jpeg', buffer: Buffer.from(await photo(owner), 'base64') })
  await owner.click('#peSend')
  const post = bubble(reader, 'Look at the new pier')
  await post.locator('img').waitFor({ timeout: PATIENCE_MS })
  // The element can stand there before its picture is decoded, and its natural width is 0 until
  // then, so the width is polled. The original is 1200 wide.
  await expect.poll(() => post.locator('img').evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(600)
  await post.locator('img').click()
  await reader.locator('#lightbox img[alt]').first().waitFor()
  await reader.keyboard.press('Escape')
  // The viewer has to be gone from the page, not merely closing, before the test goes on.
  await reader.locator('.lightbox').waitFor({ state: 'detached' })
  // Whoever follows it already is not asked to.
  await reader.goto(`${here.url}/add#${link.split('#').at(-1)}`)
  await bubble(reader, 'The ferry leaves at nine').waitFor()
  // Counting does not wait. The post awaited just before shows that the page has loaded, so a zero
  // here means that no question came up.
  expect(await reader.locator('#mAdd.show').count()).toBe(0)
}, 4 * PATIENCE_MS)

test('a photo as a phone takes it arrives, under a text of several pages', { tags: 'long', timeout: 4 * PATIENCE_MS }, async () => {
  // 14 characters and 150 times 25 make 3764, less the trailing space that trim takes off: 3763.
  // The text read back is trimmed too, so the two can be compared exactly.
  const story = `The old pier. ${'It has seen many storms. '.repeat(150)}`.trim()
  await owner.fill('#text', story)
  // So full of detail that it is larger than a channel takes.
  const data = await owner.evaluate(() => {
    const [width, height] = [2400, 1600]
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    const picture = new ImageData(width, height)
    // Four bytes a dot: three random ones for the colour and 255 for full opacity. Noise leaves
    // JPEG little to save.
    for (let at = 0; at < picture.data.length; at += 4) picture.data.set([Math.random() * 255, Math.random() * 255, Math.random() * 255, 255], at)
    canvas.getContext('2d')!.putImageData(picture, 0, 0)
    return canvas.toDataURL('image/jpeg', 0.95).split(',')[1]!
  })
  const buffer = Buffer.from(data, 'base64')
  // Checks the premise: a picture that came out small would let the test pass without trying a
  // large one.
  expect(buffer.length).toBeGreaterThan(3_000_000)
  await owner.setInputFiles('#fileInput', { name: 'old.jpg', mimeType: 'image/jpeg', buffer })
  await owner.click('#peMore')
  await owner.click('#peMoreRaw')
  // The field is looked at after the editor has left the page; before that it might still hold the
  // text.
  await owner.locator('#peHouse').waitFor({ state: 'detached' })
  expect(await owner.inputValue('#text')).toBe('')
  const post = bubble(reader, 'The old pier')
  await expect.poll(() => post.locator('img').evaluate((img: HTMLImageElement) => img.naturalWidth), { timeout: PATIENCE_MS }).toBeGreaterThan(600)
  // The post shows a part of a long text at first. This button opens the rest, and then the whole
  // story must be there, to the letter.
  await post.locator('.readon').click()
  expect((await post.locator('.text').innerText()).trim()).toBe(story)
})

test('films and large files arrive as they were', { tags: 'long', timeout: FILE_MS + 3 * PATIENCE_MS }, async () => {
  await owner.setInputFiles('#fileInput', mp4)
  await owner.locator('#chPending .chip').waitFor()
  await owner.click('#btnSend')
  const film = reader.locator('#log .vtile')
  await film.click()
  await reader.locator('#log .vtile[data-vs="ready"]').waitFor()

  // Random bytes cannot be made smaller on the way, and a piece that is lost, doubled or out of
  // order shows in the comparison.
  const timetable = randomBytes(2_000_000)
  await owner.setInputFiles('#fileInput', { name: 'timetable.dat', mimeType: 'application/octet-stream', buffer: timetable })
  // A second file is added and taken off again before sending. Its chip is found by "old", which
  // the name of the first file does not contain.
  await owner.setInputFiles('#fileInput', { name: 'old timetable.dat', mimeType: 'application/octet-stream', buffer: Buffer.from('1') })
  await owner.locator('#chPending .chip', { hasText: 'old' }).getByRole('button').click()
  await owner.fill('#text', 'From Monday on')
  // It is open already.
  await owner.locator('#contacts .contact', { hasText: 'Harbour News' }).click()
  // Text and file were chosen before the click on the open channel. The reader's post must carry
  // both, so that click may not have dropped either.
  await owner.click('#btnSend')
  const file = bubble(reader, 'From Monday on')
  await file.waitFor({ timeout: FILE_MS })
  // The wait for the download starts before the click, as the event could otherwise pass unheard.
  const saving = reader.waitForEvent('download')
  await file.locator('.fcard button').click()
  expect(readFileSync(await (await saving).path()).equals(timetable)).toBe(true)
})

// The friend lives in the owner's world and first writes to the owner as a person, which puts a
// chat beside the channel in the owner's list.
test('a post is passed on to a friend, who reads it, and follows the channel from there', { tags: 'long', timeout: 6 * PATIENCE_MS }, async () => {
  const { page: friend } = await there.person('friend', { size: PHONE })
  await addressOf(friend)
  await add(friend, address)
  await write(friend, 'What is new?')
  // The friend is still a stranger to the owner, so the row is found by the text that it shows.
  await owner.locator('#contacts .contact', { hasText: 'What is new?' }).click({ timeout: PATIENCE_MS })
  await write(owner, 'See for yourself')
  await bubble(friend, 'See for yourself').waitFor({ timeout: PATIENCE_MS })

  await owner.locator('#contacts .contact', { hasText: 'Harbour News' }).click()
  await bubble(owner, 'Look at the new pier').locator('.text').click({ button: 'right' })
  // The menu may be in either language.
  await owner.getByRole('menuitem', { name: /^(Forward|Переслать)$/ }).click()
  await owner.locator('#fwdPickList .contact').first().click()
  await owner.click('#btnSend')

  const post = bubble(friend, 'Look at the new pier')
  await post.locator('img').waitFor({ timeout: PATIENCE_MS })
  // The passed-on post leads to its channel: a post that was never forwarded must appear there,
  // and after going back the channel stands in the friend's list.
  await post.locator('.fwdopen').click()
  await bubble(friend, 'The ferry leaves at nine').waitFor({ timeout: PATIENCE_MS })
  await friend.click('#chBack')
  await friend.locator('#contacts .contact', { hasText: 'Harbour News' }).waitFor()
})

test('an owner whose browser went back to an old copy of itself posts on: nothing old is lost, and nothing appears twice', { tags: 'long', timeout: 6 * PATIENCE_MS }, async () => {
  // The owner was the first person opened in that world.
  const [person] = there.people as [Person]
  const copy = `${person.profile}.copy`
  const openChannel = async (): Promise<void> => {
    owner = await person.open()
    // Whoever got a post of it has its name in the row, too.
    await owner.locator('#contacts [data-k^="c:"]').click()
  }
  // The browser is closed before its profile is copied, so that the copy is made of files that
  // nobody is writing.
  await person.close()
  cpSync(person.profile, copy, { recursive: true })
  await openChannel()
  await write(owner, 'Storm tonight')
  // The reader must have this post before the owner's profile goes back: from then on the owner's
  // own disk knows nothing of it.
  await bubble(reader, 'Storm tonight').waitFor()

  await person.close()
  // The newer profile is removed whole. Copying over it would leave newer files among the old
  // ones.
  rmSync(person.profile, { recursive: true })
  cpSync(copy, person.profile, { recursive: true })
  await openChannel()
  await write(owner, 'All is calm')
  await bubble(reader, 'All is calm').waitFor()
  // The whole list is compared on both sides, so a lost post, a doubled one or a wrong order each
  // fails. The film went out without words and has no entry in the list.
  for (const page of [reader, owner]) {
    await bubble(page, 'Storm tonight').waitFor()
    // The newest post comes first.
    await expect.poll(() => page.locator('#log .msg .text').allInnerTexts(), { timeout: PATIENCE_MS }).toEqual(row)
  }
})

test('all relays went down, and one has lost its disk: the owner restores the channel, and a new reader there sees the old posts', { tags: 'long', timeout: 6 * PATIENCE_MS }, async () => {
  const relays = [...there.relays, ...here.relays]
  // The first relay is one of the owner's three.
  const [lost] = relays as [RelayHouse]
  // All four are down before the disk is taken, so no relay that is still running can fill the
  // gap.
  await Promise.all(relays.map((relay) => relay.stop()))
  lost.loseDisk!()
  await Promise.all(relays.map((relay) => relay.restart()))
  // Restoring starts when the owner is connected to all three relays again, the emptied one among
  // them.
  await online(owner, '3/3')
  await owner.click('#chContact')
  await owner.click('#chanRestore')
  // Both answers will do: one server was filled again, or by the time of the press none lacked
  // anything.
  await owner.getByText(/^(Восстановлено: \d+, серверов: 1|Все серверы уже хранят ваш канал)$/).first().waitFor()

  // A world of the emptied relay alone: the old posts that appear here can have come from nowhere
  // else.
  const late = await openWorld([lost])
  try {
    const { page } = await late.person('late', { size: PHONE })
    await addressOf(page)
    await follow(page, link)
    await bubble(page, 'All is calm').waitFor()
    // The newest post comes first.
    await expect.poll(() => page.locator('#log .msg .text').allInnerTexts(), { timeout: PATIENCE_MS }).toEqual(row)
  } finally {
    await late.end()
  }
})

test('whoever reads a channel is told when its owner ends it, and keeps what was loaded', { tags: 'long', timeout: 2 * PATIENCE_MS }, async () => {
  await owner.click('#chContact')
  await owner.click('#chanDelete')
  await owner.click('.dialog .btn.danger')
  const words = reader.locator('#chBanner .words', { hasText: /^(Владелец закрыл этот канал|The owner has ended this channel)/ })
  await words.waitFor({ timeout: PATIENCE_MS })
  // The posts stay readable after the notice. They go with the button on it, which takes the
  // channel out of the list.
  await bubble(reader, 'All is calm').waitFor()
  await reader.locator('#chBanner .btn').click()
  await words.waitFor({ state: 'hidden' })
  expect(await reader.locator('#contacts [data-k^="c:"]').count()).toBe(0)
})
