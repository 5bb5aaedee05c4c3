import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openWorld, type World } from './world.ts'

let world: World
beforeAll(async () => { world = await openWorld(1) })
afterAll(() => world?.end())

const asset = (name: RegExp) => join(world.folder, 'assets', readdirSync(join(world.folder, 'assets')).find((file) => name.test(file))!)

test('the page starts under its own policy, without an error and without a raw key', async () => {
  const visitor = await world.person('visitor')
  await visitor.page.waitForFunction(() => (globalThis as { __zelnaBooted?: boolean }).__zelnaBooted)
  const words = await visitor.page.evaluate(() => document.body.innerText.split('\n'))
  expect(words.filter((line) => /^[a-z]+(\.\w+)+$/.test(line.trim()))).toEqual([])
  expect(visitor.troubles).toEqual([])
  await visitor.close()
})

test('with its module held back, the page is painted at once and asks to reload after 15 s', async () => {
  const visitor = await world.person('waiting', { stored: { zelna_theme: 'light', zelna_fs_user: '1.3' } })
  const { page } = visitor
  await page.clock.install()
  await page.route('**/assets/zelna-*.js', () => {})
  await page.goto(world.url, { waitUntil: 'commit' })
  await page.waitForSelector('#bootSplash .mark')
  expect(await page.evaluate(() => [
    document.documentElement.className, getComputedStyle(document.body).color, getComputedStyle(document.body).fontSize,
  ])).toEqual(['notranslate theme-light fs-l', 'rgb(24, 28, 35)', '18.85px'])
  await page.clock.runFor(14_000)
  expect(await page.locator('#bootErr').count()).toBe(0)
  await page.clock.runFor(1_000)
  expect(await page.locator('#bootErr').innerText()).toContain('Zelna не загрузился')
  await visitor.close()
})

test('a module changed on the server by one byte does not run, and the page says so', async () => {
  const file = asset(/^zelna-.*\.js$/)
  const sound = readFileSync(file)
  writeFileSync(file, Buffer.concat([sound, Buffer.from(' ')]))
  try {
    const { page, troubles, close } = await world.person('deceived')
    await page.clock.install()
    await page.goto(world.url)
    await page.clock.runFor(15_000)
    expect(await page.locator('#bootErr').innerText()).toContain('Zelna не загрузился')
    expect(await page.evaluate(() => '__hideBootSplash' in globalThis)).toBe(false)
    expect(troubles.join()).toContain('integrity')
    await close()
  } finally {
    writeFileSync(file, sound)
  }
})
