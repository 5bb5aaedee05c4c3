import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { LANGS } from '../src/base/text.ts'
import { brokenWordsOf, overflowOf } from './barriers.ts'
import { acquaint, openFirstChat } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

/** `LANGUAGES='uk de' SHEETS=folder npx vitest run test/languages` takes a picture of each sheet in these languages. */
const wanted = process.env.LANGUAGES?.split(/\W+/) ?? LANGS.map(([code]) => code)
const folder = process.env.SHEETS

let world: World
let page: Page
beforeAll(async () => {
  world = await openWorld(1)
  const look = { size: PHONE, stored: { zelna_fs_user: '2', zelna_lowpower: '1' } }
  const [boris, reader] = [await world.person('boris'), await world.person('reader', look)]
  await acquaint(reader.page, boris.page)
  await boris.close()
  page = reader.page
  await page.keyboard.press('Escape')
})
afterAll(() => world?.end())

const settled = (page: Page): Promise<unknown> => page.evaluate(() => Promise.allSettled(document.getAnimations()
  .filter((one) => one.effect?.getTiming().iterations !== Infinity).map((one) => one.finished)))
const TABS = ['net', 'acc', 'sec', 'priv', 'notif', 'ui']

test.each(wanted)('every sheet has room for the largest text: %s', { tags: 'long' }, async (code) => {
  const found: string[] = []
  const look = async (name: string): Promise<void> => {
    await settled(page)
    const lines = await page.evaluate(() => document.body.innerText.split('\n').map((line) => line.trim()))
    const wrong = [...lines.filter((line) => /^[a-z]+(\.\w+)+$/.test(line)), ...await brokenWordsOf(page), ...await overflowOf(page)].filter((one) => one !== 'localhost')
    found.push(...wrong.map((one) => `${name}: ${one}`))
    if (folder) {
      mkdirSync(join(folder, code), { recursive: true })
      await page.screenshot({ path: join(folder, code, `${name}.png`), scale: 'css' })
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
