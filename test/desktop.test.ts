import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { desktopShell, type DesktopShell } from '../shells/desktop/index.ts'
import { bubble, openSaved, write } from './steps.ts'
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

  const gone = page.waitForEvent('close')
  await desktop.desk.quit()
  await gone
  await anna.close()
  expect(readFileSync(join(home, 'vault', 'record'), 'utf8')).toContain('"enc":1')
  await anna.open('/#saved')
  await bubble(anna.page, 'In the file').waitFor()
  expect(await anna.page.evaluate(() => localStorage.getItem('zelna'))).toBeNull()
})

test('the buttons of the window do what they say', async () => {
  const { page } = anna
  await page.click('#wbtnMax')
  await expect.poll(() => page.getAttribute('#wbtnMax', 'title')).toBe('Restore window')
  await page.click('#wbtnMax')
  await expect.poll(() => page.getAttribute('#wbtnMax', 'title')).toBe('Maximize window')
})
