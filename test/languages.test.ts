// @module-tag long
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { inLanguage } from '../scripts/languages.ts'
import { LANGS } from '../src/base/text.ts'
import { chooseOwnFile } from './account-file.ts'
import { brokenWordsOf, overflowOf } from './barriers.ts'
import { acquaint, addressOf, openFirstChat, write } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

/** `LANGUAGES='uk de' SHEETS=folder npx vitest run test/languages` takes a picture of each sheet in these languages. */
const wanted = process.env.LANGUAGES?.split(/\W+/) ?? LANGS.map(([code]) => code)
const folder = process.env.SHEETS

/** Of a small phone the card that offers to install takes a part. */
const SMALL = { width: 320, height: 568 }
const READERS = {
  'the largest text': { size: PHONE, stored: { zelna_fs_user: '2', zelna_lowpower: '1' } },
  'a small phone': { size: SMALL, stored: { zelna_fs_user: '1.3', zelna_lowpower: '1', zelna_test_install: '1' } },
}
type Reader = keyof typeof READERS

let world: World
const pages = {} as Record<Reader, Page>
beforeAll(async () => {
  world = await openWorld(1)
  for (const [name, look] of Object.entries(READERS)) {
    const [boris, reader] = [await world.person(`friend of ${name}`), await world.person(name, look)]
    await acquaint(reader.page, boris.page)
    await boris.close()
    pages[name as Reader] = reader.page
    await reader.page.keyboard.press('Escape')
  }
})
afterAll(() => world?.end())

const settled = (page: Page): Promise<unknown> => page.evaluate(() => Promise.allSettled(document.getAnimations()
  .filter((one) => one.effect?.getTiming().iterations !== Infinity).map((one) => one.finished)))
const TABS = ['net', 'acc', 'sec', 'priv', 'notif', 'ui']

const looks = [...wanted.map((code) => ['the largest text', code] as const), ...['de', 'el', 'ru'].map((code) => ['a small phone', code] as const)]
test.each(looks)('every sheet has room for %s: %s', async (reader, code) => {
  const page = pages[reader]
  const found: string[] = []
  const look = async (name: string): Promise<void> => {
    await settled(page)
    const lines = await page.evaluate(() => document.body.innerText.split('\n').map((line) => line.trim()))
    const wrong = [...lines.filter((line) => /^[a-z]+(\.\w+)+$/.test(line)), ...await brokenWordsOf(page), ...await overflowOf(page)].filter((one) => one !== 'localhost')
    found.push(...wrong.map((one) => `${name}: ${one}`))
    if (folder) {
      const place = join(folder, reader, code)
      mkdirSync(place, { recursive: true })
      await page.screenshot({ path: join(place, `${name}.png`), scale: 'css' })
    }
  }
  await page.click('[data-nav=more]')
  await page.click('#menuSet')
  await page.locator(`#langPick input[value="${code}"]`).dispatchEvent('click')
  await page.locator(`html[lang="${code}"]`).waitFor()
  await look('settings')
  for (const tab of TABS) {
    await page.click(`[data-tab=${tab}]`)
    await look(`settings-${tab}`)
    await page.keyboard.press('Escape')
  }
  await page.keyboard.press('Escape')
  for (const name of ['chats', 'contacts', 'more']) {
    await page.click(`[data-nav=${name}]`)
    await look(name)
  }
  await page.click('[data-nav=chats]')
  await openFirstChat(page)
  await look('chat')
  await page.click('#chBack')
  for (const id of await page.evaluate(() => [...document.querySelectorAll('.modal')].map((one) => one.id))) {
    await page.evaluate((one) => document.getElementById(one)!.classList.add('show'), id)
    await look(id)
    await page.evaluate((one) => document.getElementById(one)!.classList.remove('show'), id)
  }
  expect(found).toEqual([])
})

test.each(['am', 'de', 'tr'])('the words alone lead through an account, a chat, a group, a lock and a copy: %s', async (code) => {
  const friend = (await world.person(`friend-${code}`)).page
  const address = await addressOf(friend)
  const { page } = await world.person(code, { language: code })
  const word = (key: string): string => String(inLanguage(code, key))
  // Behind its name a button may say more. What lies on top comes last.
  const press = (key: string, role: 'button' | 'menuitem' = 'button') =>
    page.getByRole(role, { name: new RegExp(`^${word(key)}(?!\\S)`) }).last().click()
  const fill = (key: string, text: string) => page.getByRole('textbox', { name: word(key), exact: true }).last().fill(text)

  await page.getByRole('dialog', { name: word('profile.first') }).waitFor()
  await press('common.close')
  await press('common.add')
  await press('contacts.add', 'menuitem')
  await fill('add.address', address)
  await fill('wa.name', 'Friend')
  await press('common.add')
  await fill('composer.ph', word('profile.first'))
  await press('common.send')
  await page.getByRole('alertdialog').waitFor()
  await press('fc.sendNow')
  await openFirstChat(friend)
  await friend.getByText(word('profile.first')).last().waitFor()
  await write(friend, 'Hi')
  await page.getByText('Hi', { exact: true }).last().waitFor()

  await press('common.add')
  await press('grp.newTitle', 'menuitem')
  await fill('grp.newNamePh', 'Family')
  await page.getByRole('checkbox', { name: 'Friend' }).click()
  await press('grp.create')
  await page.getByText(word('grp.none')).waitFor()

  await press('nav.settings')
  await press('set.tab.sec')
  await press('set.set_password')
  for (const key of ['sec.device_pw', 'common.repeat']) await fill(key, 'Klyuch-Ot-Dachi-7')
  await press('common.next')
  await press('ss.skipPanic')
  await press('common.close')
  await press('rail.lock')
  await fill('unlock.title', 'Klyuch-Ot-Dachi-7')
  await press('unlock.open')

  await press('nav.settings')
  await press('set.tab.acc')
  await chooseOwnFile(page)
  await press('set.export_file')
  await fill('common.password', 'Klyuch-Ot-Dachi-7')
  await press('common.continue')
  await press('bk.chooseOk')
  // Empty until it is whole.
  await expect.poll(() => page.evaluate(async () => (await (await (await navigator.storage.getDirectory()).getFileHandle('account')).getFile()).size)).toBeGreaterThan(0)
})

test('a disguise speaks the browser’s language, also under its icon, whatever Zelna speaks', async () => {
  const { page } = await world.person('hidden', { language: 'sw', stored: { zelna_lang: 'de' } })
  await page.getByRole('dialog', { name: String(inLanguage('de', 'profile.first')) }).waitFor()
  for (const [app, shown] of [['bp', 'bp.empty'], ['gate', 'gate.empty'], ['cycle', 'cycle.hint']]) {
    await page.goto(`${world.url}/d/${app}/`)
    await page.getByText(String(inLanguage('sw', shown!))).waitFor()
    const name = await page.evaluate(async () => (await (await fetch(document.querySelector<HTMLLinkElement>('link[rel=manifest]')!.href)).json()).short_name)
    expect([name, await page.title()]).toEqual(Array(2).fill(inLanguage('sw', `set.disguise.${app}`)))
  }
})
