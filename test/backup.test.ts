import { afterAll, beforeAll, expect, test } from 'vitest'
import { exportAccount, importAccount, statedSize } from './account-file.ts'
import { acquaint, bubble, openFirstChat, unlock, write } from './steps.ts'
import { openWorld, type Person, type World } from './world.ts'

const PASSWORD = 'Carried-Over1'
let world: World
let anna: Person
let boris: Person
/** The account of Anna, on the device that it came to. */
let next: Person

beforeAll(async () => {
  world = await openWorld()
  anna = await world.person('anna')
  // His browser promises to keep what is stored, so that no warning comes before the reminder.
  boris = await world.person('boris', { before: ['Object.assign(StorageManager.prototype, { persist: async () => true, persisted: async () => true })'] })
  await acquaint(anna.page, boris.page)
})
afterAll(() => world.end())

test('an account goes into a file, and a fresh device takes it over with the right password only', async () => {
  const file = await exportAccount(anna.page, PASSWORD)
  expect(file.length).toBe(statedSize(file))

  next = await world.person('anna-again')
  await next.page.waitForSelector('#mProfile.show')
  await importAccount(next.page, file, 'Not-The-One1')
  await next.page.locator('#backErr', { hasText: /\S/ }).waitFor()
  await next.page.click('#backCancel')
  await next.page.locator('#mTransfer [data-close]').first().click()

  await next.page.setInputFiles('#importFile', { name: 'account.zelnabak', mimeType: 'application/octet-stream', buffer: file })
  // Asked from the settings, not from the sheet that has said it.
  await next.page.locator('.dialog .btn.danger').click()
  for (const typed of ['Mistyped-1', PASSWORD]) {
    await next.page.fill('#backA', typed)
    await next.page.click('#backOk')
    if (typed !== PASSWORD) await next.page.locator('#backErr', { hasText: /\S/ }).waitFor()
  }
  await next.page.waitForSelector('#mUnlock.show')
  await unlock(next.page, PASSWORD)
  await next.page.locator('.toast', { hasText: 'до получаса' }).waitFor()
  await openFirstChat(next.page)
  await bubble(next.page, 'Hello').waitFor()
})

test('the device that the account came from says that it is open elsewhere', async () => {
  await anna.page.reload()
  await unlock(anna.page, PASSWORD)
  await anna.page.waitForSelector('#migBanner.show')
  await anna.close()
})

test('both sides write to each other again', async () => {
  await write(next.page, 'From the new device')
  await bubble(boris.page, 'From the new device').waitFor()
  await write(boris.page, 'Welcome back')
  await bubble(next.page, 'Welcome back').waitFor()
})

test('all chats can be cleared from a device, and the people in them stay', async () => {
  const { page } = boris
  await page.click('#btnSettings')
  await page.click('[data-tab=acc]')
  await page.click('#setStorage')
  await page.locator('#storageRows .value', { hasText: /\d/ }).first().waitFor()
  await page.click('#storageClear')
  await page.click('#storageYes')
  await bubble(page, 'From the new device').waitFor({ state: 'detached' })
  await page.click('#setClose')
  await page.locator('#contacts .contact').first().waitFor()
})

test('an account without a copy is reminded of one in a quiet moment', async () => {
  const { page } = boris
  await page.evaluate(() => {
    Object.assign(localStorage, { zelna_test_bkcalm: '0,0', zelna_test_clock: String(2 * 86_400_000), zelna_test_bkcard: '1' })
    ;(document.activeElement as HTMLElement).blur()
  })
  await page.waitForSelector('#bkCard.show')
  // The first moment is for a press that was meant for something else.
  await expect.poll(async () => {
    if (await page.locator('#bkCard').count()) await page.locator('#bkCard .primary').click()
    return page.locator('#mBackup.show').count()
  }).toBe(1)
})
