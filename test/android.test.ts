// @module-tag long
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { androidShell, type AndroidShell } from '../shells/android/index.ts'
import { acquaint, ask, bubble, drag, lookAtSettings, mark, openFirstChat, openSaved, PATIENCE_MS, setPassword, talk, unlock, write } from './steps.ts'
import { openWorld, PHONE, type Person, type World } from './world.ts'

let world: World
const home = mkdtempSync(join(tmpdir(), 'zelna-phones-'))
beforeAll(async () => { world = await openWorld(1) })
afterAll(async () => {
  await world?.end()
  rmSync(home, { recursive: true, force: true })
})

interface Phone {
  person: Person
  readonly now: AndroidShell
  /** Where the app keeps its files, and the chip its keys. */
  files: string
  chip: string
}
async function phone(name: string): Promise<Phone> {
  const its = join(home, name)
  let running: AndroidShell
  const person = await world.person(name, { size: PHONE, language: 'en', stored: { zelna_lang: 'en' }, shell: () => (running = androidShell(its)) })
  return { person, get now() { return running }, files: join(its, 'app'), chip: join(its, 'chip') }
}
const KILLS = Number(process.env.KILLS ?? 6)
const soon = () => new Promise((resolve) => setTimeout(resolve, Math.random() * 1500))
const PASSWORD = 'Klyuch-Ot-Dachi-7'
const EMERGENCY = 'Vse-Zabyto-9!'
const trouble = (page: Page) => page.locator('#unlockKsMsg')

test(`an account without a password outlives ${KILLS} kills of its app while it saves, and a phone that hides its key for a while`, async () => {
  const { person, files, chip } = await phone('anna')
  await openSaved(person.page, world.url)
  let notes: string[] = []
  for (let round = 0; round < KILLS; round++) {
    await write(person.page, `Note ${round}`)
    await soon()
    await person.kill()
    const page = await person.open('/#saved')
    await page.waitForSelector('#text', { state: 'visible' })
    // What was once found again never goes; only the last words may have been too young.
    await expect.poll(async () => (await talk(page)).slice(0, notes.length)).toEqual(notes)
    notes = await talk(page)
  }
  expect(notes.length).toBeGreaterThan(KILLS / 2)
  // The one copy lies with the shell, and its key nowhere in the open.
  expect(await person.page.evaluate(async () => [localStorage.getItem('zelna'), (await indexedDB.databases()).map(({ name }) => name)]))
    .toEqual([null, expect.not.arrayContaining(['zelna-vault'])])
  expect([existsSync(join(files, 'vault', 'record')), await ask(person.page, 'vaultSrc')]).toEqual([true, 'native'])

  await person.close()
  renameSync(chip, `${chip}.hidden`)
  await person.open()
  await trouble(person.page).filter({ hasText: 'was not found' }).waitFor()
  expect(await person.page.locator('#unlockKsDelete').isVisible()).toBe(false)
  await person.page.click('#unlockKsRetry')
  await trouble(person.page).filter({ hasText: 'was not found' }).waitFor()
  await person.close()
  await person.open()
  await trouble(person.page).filter({ hasText: 'is lost' }).waitFor()
  expect(await person.page.locator('#unlockKsDelete').isVisible()).toBe(true)
  await person.close()
  renameSync(`${chip}.hidden`, chip)
  await person.open()
  await openSaved(person.page, world.url)
  await expect.poll(() => talk(person.page)).toEqual(notes)
  await person.close()
}, 240_000 + KILLS * 30_000)

test('a password opens the account on its own phone alone; set aside and brought back, nothing is lost', async () => {
  const { person, files, chip } = await phone('bela')
  const { page } = person
  await openSaved(page, world.url)
  await write(page, 'Bound to this phone')
  const told = page.locator('.dialog .btn').click()
  await setPassword(page, PASSWORD, EMERGENCY)
  await told
  const record = readFileSync(join(files, 'vault', 'record'), 'utf8')
  expect(record).toMatch(/"ks":\{"v":1,"id":"vault\./)
  expect(existsSync(join(files, 'vault', 'record.old')) && !readFileSync(join(files, 'vault', 'record.old'), 'utf8').includes('"ks"')).toBe(false)

  await page.reload()
  await unlock(page, PASSWORD)
  await page.waitForSelector('#mUnlock', { state: 'hidden' })
  await bubble(page, 'Bound to this phone').waitFor()
  await person.close()

  // Two starts without the key, and its owner goes on with another account.
  cpSync(chip, `${chip}.hidden`)
  rmSync(chip)
  await person.open()
  await trouble(person.page).waitFor()
  await person.close()
  await person.open()
  await person.page.click('#unlockKsRestore')
  await person.page.click('.dialog .btn.danger')
  await person.page.waitForFunction(() => localStorage.getItem('zelna_ks_q') && document.querySelector('#mUnlock:not(.show)'))
  await openSaved(person.page, world.url)
  expect(await bubble(person.page, 'Bound to this phone').count()).toBe(0)
  await write(person.page, 'Meanwhile')
  await person.close()
  expect(readdirSync(files).filter((name) => name.startsWith('aside.'))).toHaveLength(1)

  // The key turns up beside those that were made since.
  const keys = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as unknown[]
  writeFileSync(chip, JSON.stringify([...keys(chip), ...keys(`${chip}.hidden`)]))
  await person.open()
  await openSaved(person.page, world.url)
  await person.page.locator('.ks-unq').dispatchEvent('click')
  await person.page.click('.dialog .btn.danger')
  await unlock(person.page, PASSWORD)
  await bubble(person.page, 'Bound to this phone').waitFor()

  // The emergency password takes both accounts, and every key of theirs.
  const before = keys(chip).length
  await person.page.reload()
  await unlock(person.page, EMERGENCY)
  await person.page.waitForFunction(() => localStorage.getItem('zelna_born') && !localStorage.getItem('zelna_panic'))
  await openSaved(person.page, world.url)
  expect(await bubble(person.page, 'Bound to this phone').count()).toBe(0)
  expect([readdirSync(files), keys(chip).length < before]).toEqual([['vault'], true])
  await person.close()
})

test('a phone that lost its key has the account back from the copy that it wrote', async () => {
  const { person, now, chip } = await phone('fred')
  await openSaved(person.page, world.url)
  await write(person.page, 'Worth a copy')
  const answer = (words: string) => person.page.locator('.dialog', { hasText: words }).locator('.btn.primary').click()
  await person.page.locator('#btnExport').dispatchEvent('click')
  for (const id of ['#backA', '#backB']) await person.page.fill(id, PASSWORD)
  await person.page.click('#backOk')
  await answer('works only on this phone')
  await answer('choose where')
  const copies = () => (existsSync(now.documents.folder) ? readdirSync(now.documents.folder) : [])
  await expect.poll(copies).toEqual([expect.stringMatching(/\.zelnabak$/)])
  await person.close()

  rmSync(chip)
  for (const start of [1, 2]) {
    await person.open()
    await trouble(person.page).waitFor()
    if (start === 1) await person.close()
  }
  await person.page.click('#unlockKsRestore')
  await person.page.click('.dialog .btn.danger')
  await person.page.waitForSelector('#mTransfer.show')
  await person.page.setInputFiles('#importFile', join(now.documents.folder, copies()[0]!))
  await person.page.fill('#backA', PASSWORD)
  await person.page.click('#backOk')
  await unlock(person.page, PASSWORD)
  await person.page.locator('#savedPin .contact').first().click()
  await bubble(person.page, 'Worth a copy').waitFor()
  await person.close()
})

test('accounts whose key a phone lost are offered again only once it is back, and none hides another', async () => {
  const { person, chip } = await phone('greta')
  const offers = async (): Promise<number> => {
    await person.page.waitForSelector('#bgLockToggle', { state: 'attached' })
    // The phone has been asked by then.
    await new Promise((resolve) => { setTimeout(resolve, 1000) })
    return person.page.locator('.ks-unq').count()
  }
  for (const words of ['The first', 'The second']) {
    await openSaved(person.page, world.url)
    await write(person.page, words)
    expect(await offers()).toBe(0)
    await person.close()
    renameSync(chip, `${chip}.${words}`)
    for (const start of [1, 2]) {
      await person.open()
      await trouble(person.page).waitFor()
      if (start === 1) await person.close()
    }
    await person.page.click('#unlockKsRestore')
    await person.page.click('.dialog .btn.danger')
    await person.page.waitForFunction(() => document.querySelector('#mUnlock:not(.show)') && document.querySelector('#mTransfer.show, #mProfile.show'))
  }
  await person.close()
  const keys = (path: string) => JSON.parse(readFileSync(path, 'utf8')) as unknown[]
  writeFileSync(chip, JSON.stringify([...keys(chip), ...keys(`${chip}.The first`), ...keys(`${chip}.The second`)]))
  await person.open()
  expect(await offers()).toBe(2)
  await person.page.locator('.ks-unq').last().dispatchEvent('click')
  const reloaded = person.page.waitForEvent('load')
  await person.page.click('.dialog .btn.danger')
  await reloaded
  await openSaved(person.page, world.url)
  await bubble(person.page, 'The first').waitFor()
  expect(await offers()).toBeGreaterThan(0)
  await person.close()
})

test('the screen goes dark, and nothing opens the client before somebody is back', async () => {
  const cleo = await phone('cleo')
  const { page } = cleo.person
  await openSaved(page, world.url)
  await write(page, 'In the pocket')
  await expect.poll(() => page.evaluate(() => document.querySelector('#bootCover') === null)).toBe(true)
  const photo = await page.evaluate(() => Object.assign(document.createElement('canvas'), { width: 4000, height: 3000 }).toDataURL('image/jpeg').split(',')[1]!)
  const files = [1, 2, 3].map((at) => ({ name: `${at}.jpg`, mimeType: 'image/jpeg', buffer: Buffer.from(photo, 'base64') }))
  await page.setInputFiles('#fileInput', files)
  await page.click('#peSend')
  // The phone has heard what the page told it with the press.
  await page.evaluate(() => {})
  const reloaded = page.waitForEvent('load')
  cleo.now.phone.screenOff()
  await reloaded
  await page.waitForSelector('#bootCover')
  await cleo.now.phone.screenOn()
  await page.waitForSelector('#bootCover', { state: 'detached' })
  await openSaved(page, world.url)
  await bubble(page, 'In the pocket').waitFor()
  await expect.poll(() => page.locator('#log .fimg').count(), { timeout: PATIENCE_MS }).toBe(3)
  // The page that went dark was just drawing them, and they went with it.
  const { troubles } = cleo.person
  troubles.splice(0, troubles.length, ...troubles.filter((trouble) => !trouble.includes('blob:')))
})

test('a closed client on a locked phone rings for a friend, and not for a chat that is muted', async () => {
  const anna = await phone('dina')
  const boris = await world.person('egor')
  await acquaint(boris.page, anna.person.page)
  await lookAtSettings(anna.person.page)
  await anna.person.page.locator('#notifyToggle').dispatchEvent('click')
  await anna.person.page.click('.dialog .btn.primary')
  await expect.poll(() => anna.person.page.evaluate(() => localStorage.getItem('zelna_notify'))).toBe('1')
  // Behind the next words the friend hears how to ring, and with those after them that he has heard it.
  for (const words of ['Call me', 'At any time']) {
    await write(anna.person.page, words)
    await bubble(boris.page, words).waitFor()
  }
  const { phone: hand, watcher, notices } = anna.now
  const dark = async (): Promise<void> => {
    const reloaded = anna.person.page.waitForEvent('load')
    hand.screenOff()
    await reloaded
    await expect.poll(() => watcher.listening, { timeout: PATIENCE_MS }).toBeGreaterThan(0)
  }
  const entries = () => [Buffer.from(watcher.set!.expect, 'base64').length, ...watcher.set!.relays.map(({ watch }) => watch.length)]
  await dark()
  const size = entries()
  await write(boris.page, 'Are you there?')
  await expect.poll(() => notices.shown.length, { timeout: PATIENCE_MS }).toBe(1)
  expect(notices.shown).toEqual([{ title: 'Zelna', body: expect.not.stringContaining('there') }])

  await hand.screenOn()
  await bubble(anna.person.page, 'Are you there?').waitFor()
  await anna.person.page.click('#chBack')
  await drag(anna.person.page, anna.person.page.locator('#contacts .contact'), -100)
  await anna.person.page.click('.rowacts [aria-label="Mute"]')
  await dark()
  expect(entries()).toEqual(size)
  await write(boris.page, 'And now?')
  await mark(boris.page, 'And now?', 'msg.sentRelay').waitFor()
  await hand.screenOn()
  await openFirstChat(anna.person.page)
  await bubble(anna.person.page, 'And now?').waitFor()
  expect(notices.shown).toHaveLength(1)
})
