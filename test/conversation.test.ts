/** Two people in two browsers, over real relays: one on a phone in Russian, one on a desktop in English. */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { add, addressOf, ask, bubble, mark, openFirstChat, talk, untilLit, write } from './steps.ts'
import { stored } from './stored.ts'
import { openWorld, PHONE, type Person, type World } from './world.ts'

/**
 * The tests carry on one conversation, each on top of what the former ones said, so they need
 * their order.
 */
let world: World
let anna: Person
let boris: Person
beforeAll(async () => {
  world = await openWorld()
  ;[anna, boris] = await Promise.all([world.person('anna', { size: PHONE }), world.person('boris', { language: 'en' })])
})
afterAll(() => world?.end())

/**
 * Waits on the sender's own screen for the mark that the other has read the text.
 */
const seen = ({ page }: Person, text: string) => mark(page, text, 'msg.read').waitFor()

test('a first text reaches a stranger, who answers it, and both see that it was read', async () => {
  const [, address] = await Promise.all([addressOf(anna.page), addressOf(boris.page)])
  await add(anna.page, address)
  // Markup in a message has to arrive as plain words. The bubble is awaited first, and then no
  // picture may have been made of it.
  await write(anna.page, 'Hello <img src=x onerror=alert(1)>')
  await openFirstChat(boris.page)
  await bubble(boris.page, '<img src=x onerror=alert(1)>').waitFor()
  expect(await boris.page.locator('#log img').count()).toBe(0)

  await write(boris.page, 'Good evening')
  await bubble(anna.page, 'Good evening').waitFor()
  await Promise.all([seen(anna, 'Hello'), seen(boris, 'Good evening')])
})

test('what came behind the settings is not read by going on to another chat', async () => {
  const { page } = boris
  await page.click('#btnSettings')
  await write(anna.page, 'Down by the river')
  // The text arrives while the settings cover the open chat, so it counts as unread.
  await page.locator('#railChats .badge', { hasText: '1' }).waitFor()
  await page.click('#railSaved')
  // Going from the settings to another chat must leave the count as it is. Opening the chat itself
  // is what sends word to Anna that it was read.
  await page.locator('#contacts .badge', { hasText: '1' }).waitFor()
  await openFirstChat(page)
  await seen(anna, 'Down by the river')
})

test('an answer quotes, and a message deleted for everyone leaves both screens', async () => {
  await bubble(anna.page, 'Good evening').click({ button: 'right' })
  // The first entry of the menu is the answer; what is written next carries the quote.
  await anna.page.locator('.msgmenu button').first().click()
  await write(anna.page, 'To you too')
  const quote = bubble(boris.page, 'To you too').locator('.qref', { hasText: 'Good evening' })
  // His own words, whatever she calls him.
  expect(await quote.locator('b').innerText()).toBe('You')
  // A click on the quote has to light up the message that it quotes.
  await untilLit(boris.page, 'Good evening', () => quote.click())
  // Her answer brought her status. In words too: a dot of some colour tells nothing to those who cannot see it.
  await boris.page.locator('#contacts').getByRole('img', { name: 'online' }).waitFor()

  await bubble(anna.page, 'To you too').click({ button: 'right' })
  await anna.page.locator('.msgmenu .danger').click()
  await anna.page.locator('#delMsgOk').click()
  await bubble(boris.page, 'To you too').waitFor({ state: 'detached' })
  // Counted without waiting: the message has already left the other screen, so it must be gone
  // from hers as well.
  expect(await bubble(anna.page, 'To you too').count()).toBe(0)
})

test('a text with a timer leaves both screens when its time is over', async () => {
  // One press sets the shortest time, thirty seconds.
  await anna.page.click('#chTimer')
  await write(anna.page, 'For thirty seconds')
  await seen(anna, 'For thirty seconds')
  for (const { page } of [anna, boris]) {
    // Moves the page's clock on by 31 seconds, one more than the timer, instead of waiting that
    // long. Both pages need it, since each removes its own copy.
    await ask(page, 'skew', 31_000)
    await bubble(page, 'For thirty seconds').waitFor({ state: 'detached' })
  }
  // Off again: through a minute, an hour, a day and a week.
  for (let step = 0; step < 5; step++) await anna.page.click('#chTimer')
  const timerLines = anna.page.locator('.msg.sys:visible', { has: anna.page.locator('.timer') })
  await timerLines.filter({ hasText: 'Сообщения больше не исчезают' }).waitFor()
  // Five presses, and yet one line about the timer is in view: the last state, not the way to it.
  expect(await timerLines.count()).toBe(1)
})

test('a shared secret that both entered confirms itself, and what was locked before opens', async () => {
  // Closes the window when the state of the secret is shown, so that the chat is free for the next
  // step.
  const enter = async ({ page }: Person) => {
    await page.click('#chEnc')
    await page.fill('#pskA', 'AQ5J-YDT8-N3GW-BR6K-ZEU9')
    await page.click('#pskOk')
    await page.locator('#pskState').waitFor()
    await page.locator('#mEnc [data-close]').click()
  }
  await enter(anna)
  await write(anna.page, 'Under our secret')
  // While Boris lacks the secret, a line that leads to its window stands in place of the text. It
  // is awaited first, so that the count of zero is not taken before anything has arrived.
  await boris.page.locator('.msg.sys [data-act=enc]').last().waitFor()
  expect(await bubble(boris.page, 'Under our secret').count()).toBe(0)
  await enter(boris)
  // The same message opens afterwards, without being sent again.
  await bubble(boris.page, 'Under our secret').locator('.psk').waitFor()
  await write(boris.page, 'Mine as well')
  // Anna's sign lights up after a text from Boris under the secret: that is her proof that he has
  // the same one.
  await anna.page.locator('#chEnc.on').waitFor()
})

test('an old copy of the record, put back, is noticed, and the conversation goes on', { tags: 'long' }, async () => {
  const { page } = boris
  // Called without a record it takes the present one; called with one, as below, it puts that
  // back.
  const old = await stored(page, world.url)
  await page.goto(world.url)
  await openFirstChat(page)
  await write(page, 'After the copy')
  await bubble(anna.page, 'After the copy').waitFor()

  // Listens before the old copy is put back, because the warning can come while the page is still
  // loading.
  const noticed = page.waitForEvent('console', (message) => message.text().includes('older than this device already wrote'))
  await stored(page, world.url, old)
  await page.goto(world.url)
  await noticed
  await openFirstChat(page)
  // Written from the older state, which knows nothing of the last text. It must reach Anna all the
  // same, and her answer must reach him.
  await write(page, 'Where were we?')
  await bubble(anna.page, 'Where were we?').waitFor()
  await write(anna.page, 'Here')
  await bubble(page, 'Here').waitFor()
  // Neither lost nor doubled, and in order. The dash marks what Anna wrote herself.
  expect((await talk(anna.page)).slice(-3)).toEqual(['After the copy', 'Where were we?', '- Here'])
})
