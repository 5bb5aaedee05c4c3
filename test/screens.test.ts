// @module-tag long
/** Where two rooms meet on one screen: who lies on top, who listens, the way back, and hands that press twice. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { AT_ONCE_MS, watchListening } from './listening.ts'
import { acquaint, addressOf, begin, bubble, choose, openFirstChat, PATIENCE_MS, photo, twice, wired, write } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

/** A phone's browser that knows "back" as a step in the page's history alone, and passes over steps on which nobody pressed anything. */
const oldBack = `
  delete globalThis.CloseWatcher
  const pressedOn = [false]
  let at = 0
  addEventListener('pointerdown', () => { pressedOn[at] = true }, true)
  const push = history.pushState.bind(history)
  history.pushState = (...given) => {
    pressedOn.length = ++at
    pressedOn.push(false)
    push(...given)
  }
  const go = history.go.bind(history)
  history.go = (by) => { at += by; go(by) }
  globalThis.leftPage = false
  globalThis.systemBack = () => {
    let to = at - 1
    while (to >= 0 && !pressedOn[to]) to--
    if (to < 0) leftPage = true
    else history.go(to - at)
  }
`

let world: World
let anna: Page
let bert: Page
// Only Anna gets the phone's size and the replaced "back"; Bert keeps an ordinary page.
// Promise.all keeps the order, so the destructuring below gives each variable its own person.
beforeAll(async () => {
  world = await openWorld()
  const people = await Promise.all([
    world.person('anna', { size: PHONE, installed: true, stored: { zelna_calls: '1' }, before: [watchListening, oldBack] }),
    world.person('bert', { stored: { zelna_calls: '1' }, before: [watchListening] }),
  ])
  ;[anna, bert] = people.map(({ page }) => page) as [Page, Page]
  await acquaint(anna, bert)
}, 4 * PATIENCE_MS)
afterAll(() => world?.end())

/**
 * Playwright's isVisible does not notice that another element lies on top, so the question goes to
 * a function inside the page.
 */
const isSeen = (page: Page, id: string): Promise<boolean> => page.evaluate((one) => (globalThis as unknown as { isSeen(id: string): boolean }).isSeen(one), id)

const sendPhoto = async (page: Page): Promise<void> => {
  await page.setInputFiles('#fileInput', [await photo(page, 'red.jpg', '#c00', 400)])
  await page.locator('#peSend').click({ timeout: PATIENCE_MS })
}

test('"back" closes the photo, the sheet, the chat and the list, and only then leaves the page', async () => {
  const device = await anna.context().newCDPSession(anna)
  await device.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  // Touch emulation is switched on first, so that the page starts up with it.
  await anna.reload()
  await wired(anna)
  // Real clicks matter here: systemBack skips history steps without a pointer press. Their order
  // also decides the way back, from contacts to chats.
  await anna.click('[data-nav=more]')
  await anna.click('[data-nav=chats]')
  await anna.click('[data-nav=contacts]')
  await openFirstChat(anna)
  await sendPhoto(anna)
  await anna.click('#chContact')
  await anna.locator('#mContact.show').waitFor()
  // This sheet is closed by its own button before the photo opens, and the first "back" below must
  // still close the photo rather than be spent on the sheet.
  await anna.locator('#mContact [data-close]').first().click()
  await anna.locator('#log .msg.me img').first().click()
  await anna.locator('#lightbox').waitFor()

  // Goes to the nearest earlier step that was pressed on. With pressedOn as [true, false, true,
  // false] and at = 3, the first call goes to 2, the next passes over 1 to 0, and a third only
  // sets leftPage. The page is never really left, so it can still be questioned.
  const back = (): Promise<unknown> => anna.evaluate('systemBack()')
  await back()
  await anna.locator('#lightbox').waitFor({ state: 'detached' })
  // The viewer fades.
  await expect.poll(() => isSeen(anna, 'text')).toBe(true)
  await anna.click('#chContact')
  await anna.locator('#mContact.show').waitFor()
  await back()
  await anna.locator('#mContact').waitFor({ state: 'hidden' })
  expect(await isSeen(anna, 'text')).toBe(true)
  await back()
  await anna.locator('#text').waitFor({ state: 'hidden' })
  expect(await anna.evaluate(() => document.documentElement.dataset.navtab)).toBe('contacts')
  await back()
  await expect.poll(() => anna.evaluate(() => document.documentElement.dataset.navtab)).toBe('chats')
  expect(await anna.evaluate('leftPage')).toBe(false)
  // One or two more steps may be needed to get out; the loop stops at the first that sets
  // leftPage.
  for (let press = 0; press < 2 && !(await anna.evaluate('leftPage')); press++) await back()
  expect(await anna.evaluate('leftPage')).toBe(true)
  await device.detach()
  // The following tests use the same page, so it starts afresh, with the history steps of this
  // test no longer in play.
  await anna.reload()
  await wired(anna)
})

test('whatever listens or looks is in view, however somebody leaves its screen', async () => {
  if (!(await anna.locator('#text').isVisible())) await openFirstChat(anna)
  // Either button may be the one on screen. A locator is looked up anew at each use, so this one
  // still fits after the page swaps them.
  const record = anna.locator('#btnRec, #btnSend.rec').filter({ visible: true })
  const holders: Record<string, () => Promise<unknown>> = {
    voiceModal: () => record.click(),
    async circleModal() {
      await record.focus()
      // The arrow is pressed only while the button is not yet in circle mode, because an earlier
      // round may have left it there. The voice rounds come first, before anything has switched
      // it.
      if (!(await anna.locator('#btnSend.circle').count())) await anna.keyboard.press('ArrowRight')
      await record.click()
    },
    async mScan() {
      // Adding somebody begins at the list, so an open chat is left first. The call rounds, which
      // follow, therefore open the chat again when needed.
      if (await anna.locator('#chBack').isVisible()) await anna.click('#chBack')
      await begin(anna, '#cmAdd')
      await anna.click('#btnScanQR')
    },
    async callOverlay() {
      if (!(await anna.locator('#text').isVisible())) await openFirstChat(anna)
      await anna.click('#chCall')
    },
  }
  const ways: Record<string, (id: string) => Promise<unknown>> = {
    Escape: () => anna.keyboard.press('Escape'),
    back: () => anna.evaluate(() => (globalThis as unknown as { __zelnaBack(): boolean }).__zelnaBack()),
    'a tap beside': () => anna.mouse.click(195, 5),
    'its owner’s own close': (id) => anna.evaluate((one) => document.querySelector<HTMLElement>(`#${one} [data-close]`)?.click(), id),
  }
  // Four holders times four ways make sixteen rounds on one page, so each has to end with nothing
  // listening before the next begins.
  for (const [id, open] of Object.entries(holders)) {
    for (const [way, leave] of Object.entries(ways)) {
      await open()
      // Only a call needs the other side: Bert answers in each of its four rounds.
      if (id === 'callOverlay') await bert.locator('#callAccept').click({ timeout: PATIENCE_MS })
      // The holder and the way travel with the value, so a failure names the pair that broke.
      await expect.poll(async () => [id, way, await anna.evaluate('listens()')], { timeout: PATIENCE_MS }).toEqual([id, way, true])
      await expect.poll(async () => [id, way, await isSeen(anna, id)]).toEqual([id, way, true])
      await leave(id)
      await anna.waitForTimeout(2 * AT_ONCE_MS)
      // Below 300 this gives "seen", otherwise the number itself: 120 passes, while 450 would be
      // printed in the failure.
      expect([id, way, await anna.evaluate('unseen < 300 ? "seen" : unseen')]).toEqual([id, way, 'seen'])
      // Leaving a screen need not end what it held, as with a call made small. Whichever of these
      // controls is visible gets clicked, and the poll after it confirms that listening has
      // stopped.
      for (const end of ['#voiceCancel', '#circleCancel', '#cmEnd', '#callHangup', '#callCancel', '#scanCancel', '#mAdd [data-close]']) {
        const control = anna.locator(end).first()
        if (await control.isVisible()) await control.click()
      }
      await expect.poll(async () => [id, way, await anna.evaluate('listens()')], { timeout: PATIENCE_MS }).toEqual([id, way, false])
    }
  }
}, 10 * PATIENCE_MS)

test('a photo that is open hides no call', async () => {
  if (!(await anna.locator('#text').isVisible())) await openFirstChat(anna)
  await anna.locator('#log .msg.me img').first().click()
  await anna.locator('#lightbox').waitFor()
  await bert.click('#chCall')
  await anna.locator('#callAccept').waitFor({ timeout: PATIENCE_MS })
  expect(await isSeen(anna, 'callAccept')).toBe(true)
  await anna.click('#callAccept')
  await anna.click('#callMin')
  // The small call must be in view while the photo is still open beneath it; a viewer that had
  // simply closed would give a count of 0.
  expect([await isSeen(anna, 'callMini'), await anna.locator('#lightbox').count()]).toEqual([true, 1])
  await anna.click('#cmEnd')
  await anna.evaluate('__zelnaBack()')
})

test('on a slow device a double click sends, founds and publishes once', async () => {
  const device = await bert.context().newCDPSession(bert)
  // Six times slower, which leaves more time for the second press to land before the page has
  // reacted to the first.
  await device.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  const twice = async (selector: string): Promise<void> => {
    // The place is measured once and both presses go to that point: a box at x = 100 with width 40
    // is pressed at 120. A locator's second click would instead look for the button again and wait
    // for it.
    const { x, y, width, height } = (await bert.locator(selector).filter({ visible: true }).first().boundingBox())!
    for (let press = 0; press < 2; press++) {
      await bert.mouse.click(x + width / 2, y + height / 2)
      await bert.waitForTimeout(70)
    }
  }
  try {
    await openFirstChat(bert)
    await bert.fill('#text', 'Only once')
    await twice('#btnSend')
    // Taking the first bubble keeps a duplicate from failing this wait; the counts further down
    // are what judge it.
    await bubble(anna, 'Only once').first().waitFor({ timeout: PATIENCE_MS })

    await begin(bert, '#cmGroup')
    await bert.fill('#groupName', 'Choir')
    await bert.locator('#groupListBox .people .row').first().click()
    await twice('#groupCreateOk')
    await bert.locator('#chName', { hasText: 'Choir' }).waitFor({ timeout: PATIENCE_MS })

    await begin(bert, '#cmChannel')
    await bert.fill('#chanNewName', 'News')
    await twice('#chanNewOk')
    await bert.locator('#chName', { hasText: 'News' }).waitFor({ timeout: PATIENCE_MS })
    await bert.fill('#text', 'The first post')
    await twice('#btnSend')
    await bubble(bert, 'The first post').first().waitFor({ timeout: PATIENCE_MS })
    // The first bubble proves only that one post arrived. The pause gives a second one time to
    // show before counting.
    await bert.waitForTimeout(2000)
    expect(await bubble(bert, 'The first post').count()).toBe(1)
    const rows = bert.locator('#contacts .contact')
    expect([await rows.filter({ hasText: 'Choir' }).count(), await rows.filter({ hasText: 'News' }).count()]).toEqual([1, 1])
    expect(await bubble(anna, 'Only once').count()).toBe(1)
  } finally {
    // Bert's page serves the next test too, so full speed returns even when an expectation fails.
    await device.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  }
}, 6 * PATIENCE_MS)

test('by a double click a text leaves and nothing is recorded, a message goes on, a call rings and somebody is added: once', async () => {
  if (!(await anna.locator('#text').isVisible())) await openFirstChat(anna)
  await anna.fill('#text', 'Pass it on')
  await twice(anna, anna.locator('#btnSend'))
  await bubble(anna, 'Pass it on').waitFor()
  // The send button can also be a record button, so the second click must neither start listening
  // nor open a window.
  expect([await anna.evaluate('listens()'), await anna.locator('.modal.show').count()]).toEqual([false, 0])

  await anna.setInputFiles('#fileInput', await Promise.all(['#c00', '#0c0', '#00c'].map((color) => photo(anna, `${color}.jpg`, color, 400))))
  const faces = anna.locator('#peStrip .face')
  await faces.nth(2).waitFor({ timeout: PATIENCE_MS })
  // Once the first photo goes, another may move under the pointer. Two of three must remain; one
  // would mean that both clicks took effect.
  await twice(anna, anna.locator('#peStrip .away').first())
  expect(await faces.count()).toBe(2)
  await anna.click('#peClose')

  // Bert's list now holds a group and a channel as well, so Anna's row is found by her latest
  // text.
  await bert.locator('#contacts .contact', { hasText: 'Pass it on' }).click({ timeout: PATIENCE_MS })
  await write(bert, 'Gladly')
  await choose(bert, bubble(bert, 'Pass it on'), 'menu.forward')
  // Whoever is here stands first.
  await twice(bert, bert.locator('#fwdPickList .contact').first())
  await bert.locator('#fwdBar:not([hidden])').waitFor()
  await twice(bert, bert.locator('#btnSend'))
  // The original and one forwarded copy make 2. A poll stops as soon as it matches, so a late
  // third copy would slip by here; the count is therefore repeated after the call.
  await expect.poll(() => bubble(anna, 'Pass it on').count(), { timeout: PATIENCE_MS }).toBe(2)

  const calls = bert.locator('#log .msg.call')
  // Earlier tests left calls in this chat, so only the growth is compared: one call, one new
  // entry.
  const before = await calls.count()
  await twice(bert, bert.locator('#chCall'))
  await anna.locator('#callAccept').waitFor({ timeout: PATIENCE_MS })
  await bert.click('#callCancel')
  await anna.locator('#callAccept').waitFor({ state: 'hidden', timeout: PATIENCE_MS })
  expect([await calls.count() - before, await bubble(anna, 'Pass it on').count()]).toEqual([1, 2])

  const { page: clara } = await world.person('clara')
  const people = bert.locator('#contacts .contact')
  const known = await people.count()
  await begin(bert, '#cmAdd')
  await bert.fill('#addAddr', await addressOf(clara))
  await bert.locator('#addOk:not([hidden])').waitFor()
  await twice(bert, bert.locator('#addOk'))
  await bert.locator('#text').waitFor()
  // One new row, and no window left open by the second click.
  expect([await people.count() - known, await bert.locator('.modal.show').count()]).toEqual([1, 0])
}, 8 * PATIENCE_MS)
