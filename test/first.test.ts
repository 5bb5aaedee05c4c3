// @module-tag long
/** A page for a network of the first registry: a name of one's own, and vouchers. No page that people get has any of it. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { buildFiles } from '../scripts/deploy.ts'
import { randomBytes } from '../src/core/index.ts'
import { writeFirst } from '../src/names/former/rules/codes.ts'
import { TYPE } from '../src/names/former/rules/layouts.ts'
import { noteOf } from '../src/names/former/rules/notes.ts'
import { barriersOf, overflowOf } from './barriers.ts'
import { FirstRegistry } from './registry1.ts'
import { addressOf } from './steps.ts'
import { openWorld, PHONE, type Person, type World } from './world.ts'

const HOUR_MS = 3_600_000
let aheadMs = 0
let folder: string
const registry = new FirstRegistry(() => (Date.now() + aheadMs) / 1000)
let world: World
let anna: Person

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'zelna-first-'))
  const startFiles = await buildFiles(folder, true)
  world = await openWorld({ count: 7, known: 3, first: registry, clock: () => Date.now() + aheadMs }, { ...inject('built'), folder, startFiles })
  anna = await world.person('anna', { size: PHONE })
}, 900_000)
afterAll(async () => {
  await world?.end()
  if (folder) rmSync(folder, { recursive: true, force: true })
})

async function later(page: Page, hours: number): Promise<void> {
  aheadMs += hours * HOUR_MS
  await page.evaluate((ms) => Object.assign(globalThis, { __skew: ms }), aheadMs)
}

/** One that somebody made and wrote down. */
async function voucher(page: Page): Promise<string> {
  const { nk, rk, commitment } = noteOf(randomBytes(32), randomBytes(32))
  registry.pay(commitment)
  await later(page, 1)
  return writeFirst('ZV1N', { nk, rk }).toLowerCase()
}

test('a name is claimed in two steps, and a voucher from somebody pays for a short one or becomes one’s own', { timeout: 900_000 }, async () => {
  const { page } = anna
  await addressOf(page)
  await page.click('#brandBtn')
  await page.click('#pfNick button')
  await page.fill('#nickField', 'annabel')
  await page.locator('#nickReach [value=addr]').check()
  await page.locator('#mNick .primary:enabled').click()
  await expect.poll(() => registry.taken.length, { timeout: 120_000 }).toBe(1)
  await later(page, 0.2)
  await expect.poll(() => registry.taken.length, { timeout: 120_000 }).toBe(2)
  await later(page, 30)
  await page.locator('#mNick .seal').waitFor({ timeout: 120_000 })
  await page.locator('#mNick .primary').click()
  await page.keyboard.press('Escape')

  // Whoever has none enters one on the way.
  const sheet = page.locator('#mVoucher')
  const cash = await voucher(page)
  await page.click('#navPlus')
  await page.click('#menuNicks')
  await page.locator('#mNicks .foot button').click()
  await page.fill('#nickField', 'anna')
  await page.locator('#nickReach [value=addr]').check()
  await page.locator('#mNick .primary:enabled').click()
  await sheet.locator('textarea').fill(cash)
  await sheet.getByText('Ваучер подлинный').waitFor({ timeout: 60_000 })
  expect([await barriersOf(page), await overflowOf(page)]).toEqual([[], []])
  await sheet.locator('.primary:enabled', { hasText: 'Занять навсегда' }).click()
  const took = (type: number) => expect.poll(() => registry.taken.filter((entry) => entry.type === type).length, { timeout: 120_000 }).toBe(2)
  await took(TYPE.commit)
  await later(page, 0.2)
  await took(TYPE.reveal)
  await later(page, 30)
  await page.locator('#mNick .seal').waitFor({ timeout: 120_000 })
  await page.locator('#mNick .primary').click()
  await page.keyboard.press('Escape')

  const next = await voucher(page)
  await page.click('#navPlus')
  await page.click('#menuVouchers')
  await sheet.getByText('Ввести ваучер').click()
  await sheet.locator('textarea').fill(next)
  await sheet.getByText('Ваучер подлинный').waitFor({ timeout: 60_000 })
  expect([await barriersOf(page), await overflowOf(page)]).toEqual([[], []])
  await sheet.locator('.primary:enabled').click()
  await sheet.locator('.value', { hasText: '1' }).waitFor({ timeout: 60_000 })
  expect([await barriersOf(page), await overflowOf(page)]).toEqual([[], []])
})
