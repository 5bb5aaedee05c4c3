// @module-tag long
/** A domain of one's own: taken in a shell, whose miner works for it, found in a browser, and followed from a chat. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { desktopShell, type DesktopShell } from '../shells/desktop/index.ts'
import { randomBytes } from '../src/core/index.ts'
import { writeServerCode } from '../src/registry/index.ts'
import { acquaint, bubble, twice, write } from './steps.ts'
import { NAMED, openWorld, type Person, type World } from './world.ts'

let world: World
let anna: Person
let boris: Person
let desktop: DesktopShell
const home = mkdtempSync(join(tmpdir(), 'zelna-domains-'))
beforeAll(async () => {
  world = await openWorld(NAMED)
  ;[anna, boris] = await Promise.all([
    world.person('anna', { language: 'en', stored: { zelna_lang: 'en' }, shell: () => (desktop = desktopShell(home)) }), world.person('boris'),
  ])
  await acquaint(anna.page, boris.page)
})
afterAll(async () => {
  await world?.end()
  rmSync(home, { recursive: true, force: true })
})

test('Anna takes a domain for her server in the shell, Boris finds since when it exists, and a link to it says first what it is', async () => {
  const { page } = anna
  await page.click('#railMoreBtn')
  await page.locator('.msgmenu').getByText('Domains').click()
  await page.locator('#mNames .foot .btn').click()
  await page.fill('#domField', 'Annabel')
  await page.locator('#mNameReg summary', { hasText: 'site server' }).click()
  await page.fill('#domCode', 'ZO1R-SOMETHING-ELSE')
  await page.locator('#mNameReg .warn', { hasText: 'zelna-site code' }).waitFor()
  await page.fill('#domCode', writeServerCode({ role: 'op', keyHash: randomBytes(32) }))
  await twice(page, page.locator('#mNameReg .primary:enabled'))
  await page.locator('#mNameReg .seal').waitFor({ timeout: 240_000 })
  expect(desktop.miner.tries).toBeGreaterThan(0)
  await page.locator('#mNameReg .foot .btn', { hasText: 'Later' }).click()
  await page.locator('#mNames .row', { hasText: 'Server: 1' }).click()
  await page.locator('#mNames .good', { hasText: 'Access is valid until' }).waitFor()
  await page.locator('#mNames [data-close]').first().click()

  const { page: his } = boris
  await his.fill('#search', 'annabel.zelna')
  await his.click('#searchName')
  const card = his.locator('#mNameOpen')
  await card.locator('.good', { hasText: new Date().toLocaleDateString('ru', { day: '2-digit', month: '2-digit', year: 'numeric' }) }).waitFor()
  await card.locator('.line', { hasText: 'пока нет сервера' }).waitFor()
  await card.locator('.foot [data-close]').click()
  await his.fill('#search', '')
  await his.locator('#contacts .contact').first().click()
  await write(his, 'Bread: annabel.zelna/bread')

  await bubble(page, 'Bread').locator('.namelink').click()
  const site = page.locator('#mSiteLink')
  await site.locator('.switch:enabled').click()
  await site.locator('.warn', { hasText: 'can track you' }).waitFor()
  await site.locator('.btn.primary', { hasText: 'Sign in' }).click()
  await page.locator('#mNameOpen .line', { hasText: 'no server yet' }).waitFor()
  expect(desktop.sites.opened).toEqual([])
})
