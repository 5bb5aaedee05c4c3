// @module-tag long
/** Without a mouse: everything by keys, and at every step the keys have a place to go on from. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { addressOf, bubble, choose, openFirstChat, PATIENCE_MS, photo, setPassword, unlock, wired, write, writeNotes } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

let world: World
let anna: Page
let bert: Page
beforeAll(async () => {
  world = await openWorld()
  const people = await Promise.all([world.person('anna', { stored: { zelna_calls: '1' } }), world.person('bert', { stored: { zelna_calls: '1' } })])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
})
afterAll(() => world?.end())

const focused = (): Promise<string> => anna.evaluate(() => {
  const { tagName, id, className } = document.activeElement!
  return `${tagName}#${id}.${className}`
})

/** By Tab alone, forwards. */
async function tabTo(selector: string): Promise<void> {
  for (let step = 0; step < 60; step++) {
    if (await anna.evaluate((one) => document.activeElement!.matches(one), selector)) return
    await anna.keyboard.press('Tab')
  }
  throw new Error(`${selector} is not reached by Tab; it ends at ${await focused()}`)
}

/** What a press leads to, once it is there, has the focus or left it where it was. */
async function press(selector: string, then: string): Promise<void> {
  await tabTo(selector)
  await anna.keyboard.press('Enter')
  await anna.locator(then).first().waitFor({ state: 'attached' })
  await expect.poll(focused).not.toMatch(/^BODY/)
}

test('somebody founds an account, adds a friend and writes', async () => {
  const address = await addressOf(bert)
  await anna.waitForSelector('#mProfile.show')
  await press('#mProfile [data-close]', '#mProfile:not(.show)')
  await press('#btnAdd', '.msgmenu')
  await press('#cmAdd', '#mAdd.show')
  await tabTo('#addAddr')
  await anna.keyboard.insertText(address)
  await anna.locator('#addOk:not([hidden])').waitFor()
  await anna.keyboard.press('Enter')
  await anna.locator('#text:focus').waitFor()
  await anna.keyboard.type('Hello')
  await anna.keyboard.press('Enter')
  await anna.locator('.dialog .btn.primary:focus').waitFor()
  await anna.keyboard.press('Enter')
  await bubble(anna, 'Hello').waitFor()
  await openFirstChat(bert)
  await write(bert, 'Hi')
  await bubble(anna, 'Hi').waitFor()
}, 3 * PATIENCE_MS)

test('a key that is held opens a chat and sends nothing of what stands there', async () => {
  await anna.locator('#text').focus()
  await anna.keyboard.type('I am not sure whether I')
  const before = await anna.locator('#log .msg').count()
  await anna.locator('#contacts .contact').first().focus()
  for (let held = 0; held < 5; held++) await anna.keyboard.down('Enter')
  await anna.locator('#text:focus').waitFor()
  for (let held = 0; held < 5; held++) await anna.keyboard.down('Enter')
  await anna.keyboard.up('Enter')
  expect([await anna.inputValue('#text'), await anna.locator('#log .msg').count()]).toEqual(['I am not sure whether I', before])
  await anna.fill('#text', '')
})

test('a face in a photo is hidden before it leaves', async () => {
  const picked = await photo(anna, 'face.jpg', 'teal', 600)
  const chooser = anna.waitForEvent('filechooser')
  await anna.locator('#text').focus()
  await tabTo('#btnAttach')
  await anna.keyboard.press('Enter')
  await (await chooser).setFiles(picked)
  await anna.locator('#peTools:not([inert])').waitFor()
  await press('[data-tool=mask]', '#pe[data-mode=mask]')
  for (const key of ['ArrowUp', 'ArrowUp', 'Alt+ArrowRight']) await anna.keyboard.press(key)
  await anna.keyboard.press('Enter')
  await anna.locator('#peUndo:enabled').waitFor()
  await press('#peDone', '#pe[data-mode=preview]')
  await press('#peSend', '#log .msg.me .fcard, #log .msg.me img')
  await anna.locator('#peHouse').waitFor({ state: 'detached' })
  expect(await focused()).not.toMatch(/^BODY/)
}, 2 * PATIENCE_MS)

test('a call is answered, and ended', async () => {
  await bert.click('#chCall')
  await anna.locator('#callAccept').waitFor({ timeout: PATIENCE_MS })
  expect(await focused()).toContain('callOverlay')
  await press('#callAccept', '#callHangup:not([hidden])')
  await anna.locator('#callStatus', { hasText: /^\d\d:/ }).waitFor({ timeout: PATIENCE_MS })
  await press('#callHangup', '#callOverlay[hidden]')
  expect(await focused()).not.toMatch(/^BODY/)
}, 2 * PATIENCE_MS)

test('what its author deletes for everybody is not left for a screen reader either', async () => {
  const tree = await anna.context().newCDPSession(anna)
  const told = async () => JSON.stringify(await tree.send('Accessibility.getFullAXTree'))
  await write(bert, 'my PIN is 4711')
  await bubble(anna, '4711').waitFor()
  expect(await told()).toContain('4711')
  await choose(bert, bubble(bert, '4711'), 'common.delete')
  await bert.click('#delMsgOk')
  await bubble(anna, '4711').waitFor({ state: 'detached' })
  await expect.poll(told).not.toContain('4711')
}, 2 * PATIENCE_MS)

test('messages are walked through, and none leads around the end; the settings give the focus back', async () => {
  await anna.locator('#log').focus()
  await anna.keyboard.press('ArrowUp')
  for (let step = 0; step < 12; step++) await anna.keyboard.press('ArrowUp')
  expect(await anna.locator('#log .msg:focus').getAttribute('data-mid')).toBe(await anna.locator('#log .msg[data-mid]').first().getAttribute('data-mid'))
  await anna.keyboard.press('Enter')
  await anna.locator('.msgmenu button:focus').waitFor()
  await anna.keyboard.press('Escape')
  await anna.locator('#log .msg:focus').waitFor()

  await anna.locator('#btnSettings').focus()
  await anna.keyboard.press('Enter')
  await anna.locator('#mSet.open').waitFor()
  await tabTo('#mSet *')
  await anna.keyboard.press('Escape')
  await anna.locator('#btnSettings:focus').waitFor()

  await anna.locator('#search').focus()
  await anna.keyboard.type('Hello')
  await anna.locator('#searchSaid', { hasText: '1' }).waitFor({ state: 'attached' })
  await press('#searchResults .found', '#log .msg:focus')
  expect(await anna.locator('#log .msg:focus').getAttribute('aria-label')).toContain('Hello')
})

test('whoever unlocks goes on from the list', async () => {
  await setPassword(anna, 'Klyuch-Ot-Dachi-7')
  await anna.reload()
  await unlock(anna, 'Klyuch-Ot-Dachi-7')
  await wired(anna)
  await anna.locator('#contacts .contact').first().waitFor()
  expect(await focused()).not.toMatch(/^BODY/)
  await tabTo('#contacts .contact')
})

test('on a phone no message that has the focus lies under the head or the field', async () => {
  await anna.setViewportSize(PHONE)
  await openFirstChat(anna)
  await writeNotes(anna, 25)
  await bubble(anna, 'Note 24').waitFor()
  await anna.locator('#log').focus()
  for (let step = 0; step < 25; step++) {
    await anna.keyboard.press('ArrowUp')
    const [above, below] = await anna.evaluate(() => {
      const box = (one: Element) => one.getBoundingClientRect()
      const { top, bottom } = box(document.activeElement!)
      return [top - box(document.querySelector('#chTop')!).bottom, box(document.querySelector('#text')!).top - bottom]
    })
    expect([above! >= 0, below! >= 0], `step ${step}`).toEqual([true, true])
  }
})
