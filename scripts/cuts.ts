/**
 * `npm run cuts` takes the power from a browser twenty times while it imports an account, at moments that chance draws, and looks at
 * what the next start finds: the account that was there, whole, or the new one, usable, and told of what is missing. `npm run cuts 50` goes on for longer, and
 * SEED=… draws the same moments again.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { sleep } from '../src/base/time.ts'
import { exportAccount } from '../test/account-file.ts'
import { chanceFrom } from '../test/seeded.ts'
import { acquaint, addressOf, bubble, openFirstChat, photo, press, unlock, wired } from '../test/steps.ts'
import { openWorld, type Person } from '../test/world.ts'
import { buildFiles } from './deploy.ts'
import { onEnd } from './setting.ts'

const [cuts = 20] = process.argv.slice(2).map(Number)
const seed = Number(process.env.SEED) || Date.now() % 1_000_000
const chance = chanceFrom(seed)
const PASSWORD = 'Carried-Over1'

interface Account {
  name: string
  address: string
  file: Buffer
}

const home = mkdtempSync(join(tmpdir(), 'zelna-cuts-'))
const world = await openWorld(1, { folder: join(home, 'page'), startFiles: await buildFiles(join(home, 'page')) })
const end = async (): Promise<void> => {
  await world.end().finally(() => rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }))
}
onEnd(end)

const addressNow = async (page: Page): Promise<string> => {
  await press(page, '#btnProfile')
  return addressOf(page)
}

/** With a photo among the notes, and a friend. */
async function leave(person: Person, name: string): Promise<Account> {
  const { page } = person
  await page.click('#railSaved')
  await page.setInputFiles('#fileInput', await photo(page, `${name}.png`, 'teal', 300))
  await page.click('#peSend')
  await page.locator('#log img').first().waitFor()
  const address = await addressNow(page)
  const file = await exportAccount(page, PASSWORD)
  await person.close()
  return { name, address, file }
}

async function importNow(page: Page, { name, file }: Account): Promise<void> {
  await page.setInputFiles('#importFile', { name: `${name}.zelnabak`, mimeType: 'application/octet-stream', buffer: file })
  await page.locator('.dialog .btn.danger').or(page.locator('#backA')).filter({ visible: true }).first().waitFor()
  if (!(await page.locator('#mBackup.show').count())) await page.locator('.dialog .btn.danger').click()
  await page.fill('#backA', PASSWORD)
  await page.click('#backOk')
}

/** Opened as its owner would; gives whose account it is. */
async function enter(page: Page, accounts: readonly Account[], afterCut = false): Promise<{ account: Account; told: boolean }> {
  await unlock(page, PASSWORD)
  await page.waitForSelector('#mUnlock', { state: 'hidden' })
  await wired(page)
  const told = afterCut && (await isTold(page))
  const address = await addressNow(page)
  const found = accounts.find((account) => account.address === address)
  if (!found) throw new Error(`an account that nobody made: ${address}`)
  await page.locator('#railChats').click()
  await openFirstChat(page)
  await bubble(page, 'Hello').waitFor()
  return { account: found, told }
}

/** What was cut off is said right after the start. */
async function isTold(page: Page): Promise<boolean> {
  const notice = page.locator('.dialog', { hasText: 'was cut off' })
  const told = await notice.waitFor({ timeout: 5000 }).then(() => true, () => false)
  if (told) await notice.locator('.btn.primary').click()
  return told
}

async function photoOpens(page: Page): Promise<boolean> {
  await page.click('#railSaved')
  return page.locator('#log img').first().waitFor({ timeout: 10_000 }).then(() => true, () => false)
}

try {
  console.log(`SEED=${seed}`)
  const people = await Promise.all(['anna', 'boris'].map((name) => world.person(name, { language: 'en' })))
  await acquaint(people[0]!.page, people[1]!.page)
  const accounts = [await leave(people[0]!, 'anna'), await leave(people[1]!, 'boris')]
  const device = await world.person('device', { language: 'en' })
  await addressOf(device.page)

  let there = accounts[0]!
  /** Without a cut: gives how long it takes here and now. */
  const whole = async (account: Account): Promise<number> => {
    const from = performance.now()
    await importNow(device.page, account)
    await device.page.waitForSelector('#mUnlock.show')
    const took = performance.now() - from
    if ((await enter(device.page, accounts)).account !== account || !(await photoOpens(device.page))) throw new Error('an import without a cut failed')
    there = account
    return took
  }
  await whole(there)
  const tookMs = await whole(accounts[1]!)

  const found = { old: 0, new: 0 }
  for (let cut = 1; cut <= cuts; cut++) {
    const coming = accounts.find((account) => account !== there)!
    // Most of the time goes into deriving keys, and what matters comes after it.
    const share = chance.below(2) ? 0.6 + chance.below(500) / 1000 : chance.below(1000) / 1000
    await importNow(device.page, coming)
    await sleep(share * tookMs)
    await device.kill()
    const page = await device.open()
    const { account: now, told } = await enter(page, accounts, true)
    const opens = await photoOpens(page)
    console.log(`cut ${cut} at ${(share * 100).toFixed(0)} %: ${now === there ? 'the old account' : 'the new account'}, its photo ${opens ? 'opens' : 'is missing'}${told ? ', and its owner is told' : ''}`)
    if (told ? now === there : !opens) throw new Error(told ? 'an import that never landed is said to have been cut off' : 'nobody is told that a photo is missing')
    found[now === there ? 'old' : 'new']++
    // Files come after the account: whoever was cut off there imports once more.
    if (!opens) await whole(now)
    there = now
  }
  console.log(`${cuts} power cuts: ${found.old} times the old account, whole, and ${found.new} times the new one, usable`)
} finally {
  await end()
}
process.exit(0)
