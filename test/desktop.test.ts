import { sign } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { desktopShell, type DesktopShell } from '../shells/desktop/index.ts'
import { addressOf, bubble, openSaved, write } from './steps.ts'
import { openWorld, type Person, type World } from './world.ts'

let world: World
let anna: Person
let desktop: DesktopShell
const home = mkdtempSync(join(tmpdir(), 'zelna-desktop-'))
beforeAll(async () => {
  world = await openWorld(1)
  anna = await world.person('anna', { language: 'en', stored: { zelna_lang: 'en' }, shell: () => (desktop = desktopShell(home)) })
})
afterAll(async () => {
  await world?.end()
  rmSync(home, { recursive: true, force: true })
})

test('the account lives in the file of the shell, and the tray and the page are of one mind', async () => {
  const { page } = anna
  await openSaved(page, world.url)
  await write(page, 'In the file')
  await desktop.desk.flip('sound', false)
  await expect.poll(() => desktop.desk.tray.sound).toBe(false)
  expect(await page.evaluate(() => localStorage.getItem('zelna_sound'))).toBe('off')
  await desktop.desk.flip('sound', true)
  await desktop.desk.flip('notif', true)
  await expect.poll(() => desktop.desk.tray).toMatchObject({ sound: true, notices: true })

  await page.fill('#text', 'Half a thou')
  const gone = page.waitForEvent('close')
  await desktop.desk.quit()
  await gone
  await anna.close()
  expect(readFileSync(join(home, 'vault', 'record'), 'utf8')).toContain('"enc":1')
  await anna.open('/#saved')
  await bubble(anna.page, 'In the file').waitFor()
  expect(await anna.page.locator('#text').inputValue()).toBe('Half a thou')
  expect(await anna.page.evaluate(() => localStorage.getItem('zelna'))).toBeNull()
})

test('the buttons of the window do what they say', async () => {
  const { page } = anna
  await page.click('#wbtnMax')
  await expect.poll(() => page.getAttribute('#wbtnMax', 'title')).toBe('Restore window')
  await page.click('#wbtnMax')
  await expect.poll(() => page.getAttribute('#wbtnMax', 'title')).toBe('Maximize window')
})

test('text is as large as the system wants it, at once and after the next start', async () => {
  const scale = () => anna.page.evaluate(() => document.documentElement.style.getPropertyValue('--fs'))
  await desktop.desk.scaleText(1.5)
  await expect.poll(scale).toBe('1.5')
  await anna.page.evaluate(() => localStorage.removeItem('zelna_fs_os'))
  await anna.page.reload()
  await expect.poll(scale).toBe('1.5')
  await desktop.desk.scaleText(1)
  await expect.poll(scale).toBe('1')
})

test('on Linux it finds a signed release on the site, and believes no other', async () => {
  let linux!: DesktopShell
  const boris = await world.person('boris', {
    language: 'en', stored: { zelna_lang: 'en' }, shell: () => (linux = desktopShell(join(home, 'linux'), { system: 'linux', site: world.url })),
  })
  const { page } = boris
  const status = (text: string) => page.locator('#linUpdStatus', { hasText: text }).waitFor()
  await addressOf(page)
  await page.click('#brandBtn')
  await page.click('#btnAboutUpd')
  await status('No updates')
  const newer = readFileSync(join(world.folder, 'release.json'), 'utf8').replace(/"product": "[^"]+"/, '"product": "99.0.0"')
  writeFileSync(join(world.folder, 'release.json'), newer)
  await world.site.restart()
  await page.click('#linUpdBtn')
  await status('its publisher signed')
  writeFileSync(join(world.folder, 'release.sig'), sign(null, Buffer.from(newer), inject('built').releaseKey!).toString('base64'))
  await world.site.restart()
  await page.click('#linUpdBtn')
  await status('Version 99.0.0 is out')
  await page.waitForSelector('#linUpdGet')
  await page.locator('#mUpdate [data-close]').click()

  const opened = new Promise((done) => { linux.methods['zelna_open_downloads'] = done })
  await linux.desk.window!.tell('zelna-download', { ok: true, dir: 'Downloads', name: 'summer.jpg' })
  await page.locator('.toast', { hasText: 'summer.jpg' }).getByRole('button').click()
  await opened
})

test('on Linux round films are offered once one was recorded and played back there', { tags: 'long' }, async () => {
  const { page } = world.people.at(-1)!
  const found = () => page.evaluate(() => (JSON.parse(localStorage.getItem('zelna_vnprobe') ?? '{}') as { mime?: string }).mime)
  await expect.poll(found).toMatch(/^video\//)
  expect(await page.locator('#linMediaHint').getAttribute('hidden')).not.toBeNull()
  await openSaved(page, world.url)
  await page.evaluate(() => localStorage.setItem('zelna_rec_kind', 'circle'))
  await page.reload()
  await page.locator('#btnCircle, .rec.circle').filter({ visible: true }).first().waitFor()
})
