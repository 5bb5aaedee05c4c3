/** Relays die, networks vanish, browsers are killed: what was written arrives all the same, once and in order. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { acquaint, bubble, mark, online, openFirstChat, setPassword, talk, unlock, write } from './steps.ts'
import { doorTo } from './slow-line.ts'
import { openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
let anna: Person
let boris: Person
beforeAll(async () => {
  world = await openWorld()
  ;[anna, boris] = await Promise.all([world.person('anna', { size: PHONE }), world.person('boris')])
  await acquaint(anna.page, boris.page)
})
afterAll(() => world?.end())

/** Each test looks at what it added: "- " marks Anna's texts in both chats. */
let known = 2
async function news(): Promise<{ annas: string[]; boriss: string[] }> {
  const [annas, boriss] = await Promise.all([anna, boris].map(async ({ page }) => (await talk(page)).slice(known)))
  known += annas!.length
  return { annas: annas!, boriss: boriss!.map((text) => (text.startsWith('- ') ? text.slice(2) : `- ${text}`)) }
}
const both = (...texts: string[]) => ({ annas: texts, boriss: texts })

test('with one of three servers dead, texts go on at once', async () => {
  await world.relays[1]!.stop()
  await write(anna.page, 'One of them is gone')
  await bubble(boris.page, 'One of them is gone').waitFor()
  await online(boris.page, '2/3')
  await write(boris.page, 'I noticed nothing')
  await bubble(anna.page, 'I noticed nothing').waitFor()
  expect(await news()).toEqual(both('- One of them is gone', 'I noticed nothing'))
})

test('what is written while no server answers waits through a new start, and then goes out once and in order', async () => {
  await Promise.all(world.relays.map((relay) => relay.stop()))
  for (const text of ['first', 'second', 'third']) await write(anna.page, text)
  await write(boris.page, 'mine')
  await Promise.all([anna, boris].map(async ({ page }) => {
    await page.reload()
    await openFirstChat(page)
  }))
  await mark(anna.page, 'third', 'msg.pending').waitFor()
  await Promise.all(world.relays.map((relay) => relay.restart()))
  await Promise.all([bubble(boris.page, 'third').waitFor(), bubble(anna.page, 'mine').waitFor()])
  expect(await news()).toEqual({
    annas: ['- first', '- second', '- third', 'mine'], boriss: ['mine', '- first', '- second', '- third'],
  })
})

test('a network that goes and comes back delays what both sides write, and loses nothing', { tags: 'long' }, async () => {
  const cutOff = boris.page.locator('#chSub', { hasText: 'нет связи' })
  await boris.page.context().setOffline(true)
  // Nobody trusts a dead line, and nobody is called online who cannot be heard.
  await cutOff.waitFor()
  expect(await boris.page.locator('#app :is(.row, #chAvp) .presence.online:visible').count()).toBe(0)
  await write(boris.page, 'from the tunnel')
  await write(anna.page, 'into the tunnel')
  await mark(anna.page, 'into the tunnel', 'msg.sentRelay').waitFor()
  await mark(boris.page, 'from the tunnel', 'msg.pending').waitFor()
  await boris.page.context().setOffline(false)
  await cutOff.waitFor({ state: 'detached' })
  await Promise.all([bubble(anna.page, 'from the tunnel').waitFor(), bubble(boris.page, 'into the tunnel').waitFor()])
  expect(await news()).toEqual({
    annas: ['- into the tunnel', 'from the tunnel'], boriss: ['from the tunnel', '- into the tunnel'],
  })
})

test('a full device says in the chat that nothing leaves, and sends when there is room', { tags: 'long' }, async () => {
  const device = await anna.page.context().newCDPSession(anna.page)
  const room = (quotaSize?: number) => device.send('Storage.overrideQuotaForOrigin', { origin: world.url, ...(quotaSize && { quotaSize }) })
  const paused = anna.page.locator('#chSub.off', { hasText: 'отправка приостановлена' })
  await room(1000)
  const texts: string[] = []
  // For half a minute the browser goes by the room that it found before.
  do {
    texts.push(`no room ${texts.length}`)
    await write(anna.page, texts.at(-1)!)
  } while (!(await paused.waitFor({ timeout: 5000 }).then(() => true, () => false)))
  await write(anna.page, 'one more')
  await mark(anna.page, 'one more', 'msg.pending').waitFor()
  await room()
  await bubble(boris.page, 'one more').waitFor()
  await paused.waitFor({ state: 'detached' })
  expect(await news()).toEqual(both(...[...texts, 'one more'].map((text) => `- ${text}`)))
})

test('who comes back after a power cut finds everything that was said meanwhile, in its order', { tags: 'long' }, async () => {
  await write(boris.page, 'The lights flicker')
  await mark(boris.page, 'The lights flicker', 'msg.pending').waitFor({ state: 'detached' })
  await boris.kill()
  await bubble(anna.page, 'The lights flicker').waitFor()
  const texts = Array.from({ length: 12 }, (_, at) => `no ${at + 1}`)
  for (const text of texts) await write(anna.page, text)
  await mark(anna.page, 'no 4', 'msg.sentRelay').waitFor()
  // The servers keep it, and hand it out in whatever order they come back.
  for (const relay of world.relays) {
    await relay.stop()
    await relay.restart()
  }
  await boris.open()
  await openFirstChat(boris.page)
  await bubble(boris.page, 'no 12').waitFor()
  expect(await news()).toEqual(both('The lights flicker', ...texts.map((text) => `- ${text}`)))
})

test('what the last second brought survives a page that closes and a browser that is killed, also in a very large account', { tags: 'long' }, async () => {
  const { page } = boris
  await page.click('#railSaved')
  // More than the browser's key-value store takes: such a record is still on its way to the disk when the page is gone.
  for (let at = 0; at < 320; at++) {
    await page.fill('#text', `${at} ${'x'.repeat(16_000)}`)
    await page.press('#text', 'Enter')
  }
  await openFirstChat(page)
  expect(await page.evaluate(() => localStorage.zelna.length)).toBeLessThan(1000)
  const ends = { 'Closing time': () => boris.page.reload(), 'The battery is empty': () => boris.kill().then(() => boris.open()) }
  for (const [text, end] of Object.entries(ends)) {
    await boris.page.locator('#text').pressSequentially(text, { delay: 40 })
    await end()
    await openFirstChat(boris.page)
    const kept = await boris.page.inputValue('#text')
    expect([kept.length > text.length / 2, text.startsWith(kept)]).toEqual([true, true])
    await boris.page.fill('#text', text)
    await boris.page.press('#text', 'Enter')
    await bubble(boris.page, text).waitFor()
    await end()
    await openFirstChat(boris.page)
    await bubble(boris.page, text).waitFor()
    await bubble(anna.page, text).waitFor()
  }
  expect(await news()).toEqual(both(...Object.keys(ends)))
})

test('behind a new password, on one server of three, the conversation goes on', { tags: 'long' }, async () => {
  const { page } = boris
  await setPassword(page, 'Eleven-Lanterns-5')
  await page.click('#railLock')
  await unlock(page, 'Eleven-Lanterns-5')
  await openFirstChat(page)
  await page.click('#btnSettings')
  await page.locator('#mSet.open').waitFor()
  await page.fill('#servers', (await page.inputValue('#servers')).split('\n')[0]!)
  await page.click('#setOk')
  await online(page, '1/1')
  await page.keyboard.press('Escape')
  await write(page, 'Only one is left')
  await bubble(anna.page, 'Only one is left').waitFor()
  await write(anna.page, 'It is enough')
  await bubble(page, 'It is enough').waitFor()
  expect(await news()).toEqual(both('Only one is left', '- It is enough'))
})

test('from one network into the next a phone goes on within seconds, though its old lines still look open', { tags: 'long' }, async () => {
  const street = await openWorld()
  const doors = await Promise.all(street.relays.map((relay) => doorTo(relay, () => 0)))
  try {
    const [walker, friend] = await Promise.all([
      // Phones tell the kind of network without being asked to.
      street.person('walker', { size: PHONE, stored: { zelna_servers: doors.map(({ line }) => line).join('\n') }, flags: ['--enable-blink-features=NetInfoDownlinkMax'] }),
      street.person('friend'),
    ])
    await acquaint(walker.page, friend.page)
    const device = await walker.page.context().newCDPSession(walker.page)
    for (const connectionType of ['cellular4g', 'wifi'] as const) {
      for (const door of doors) door.strand()
      await device.send('Network.emulateNetworkConditions', { offline: false, latency: 1, downloadThroughput: -1, uploadThroughput: -1, connectionType })
      await write(walker.page, `by ${connectionType}`)
      // Without being told it takes twelve until a request is overdue, and then a new line.
      await bubble(friend.page, `by ${connectionType}`).waitFor({ timeout: 12_000 })
    }
  } finally {
    for (const door of doors) door.close()
    await street.end()
  }
})
