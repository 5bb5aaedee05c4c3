// @module-tag long
import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { startRelay, type Relay } from '../relay/index.ts'
import { publicHalf } from '../scripts/release.ts'
import { Refusal } from '../shells/bridge.ts'
import { desktopShell, type DesktopShell } from '../shells/desktop/index.ts'
import { publish } from '../shells/publish.ts'
import { narrow, type Narrow, type Width } from './narrow.ts'
import { add, addressOf, bubble, glimpse, openFirstChat, PATIENCE_MS, talk, write, writeNotes } from './steps.ts'
import { openWorld, type Person, type RelayHouse, type World } from './world.ts'

const home = mkdtempSync(join(tmpdir(), 'zelna-updates-'))
/** The client of that release. */
const file = randomBytes(2_500_000)
/** Relays with a release, each behind a line of its own. */
interface House extends RelayHouse {
  way: Narrow
  /** Starts again with what its folder holds now. */
  folder: string
}

async function house(name: string, width?: Width): Promise<House> {
  const folder = join(home, `${name}.release`)
  const options = { data: join(home, name), name: `${name}.localhost`, releases: folder }
  publish(folder, inject('built').releaseKey!, { seq: 7, version: '99.1.0', notes: { en: 'Calls ring sooner.' } }, { windows: file })
  let relay: Relay = await startRelay(options)
  const { port } = relay
  const way = await narrow(relay.line, width)
  return {
    way, folder, line: way.line,
    stop: async () => {
      way.end()
      await relay.stop()
    },
    restart: async () => {
      await relay.stop()
      relay = await startRelay({ ...options, port })
    },
  }
}

let world: World
let houses: House[]
let anna: Person
let boris: Person
let desktop: DesktopShell
beforeAll(async () => {
  houses = await Promise.all([house('sound', { bytesPerSecond: 1_000_000, roundMs: 40 }), house('slow', { bytesPerSecond: 150_000, roundMs: 200 }), house('liar')])
  // What it has is not what it was given, and it does not know.
  const lies = join(houses[2]!.folder, 'windows.client')
  writeFileSync(lies, randomBytes(file.length), { flag: 'r+' })
  world = await openWorld(houses)
  const shell = () => (desktop = desktopShell(join(home, 'anna'), { publisher: publicHalf(inject('built').releaseKey!) }))
  ;[anna, boris] = await Promise.all([
    world.person('anna', { shell, language: 'en', stored: { zelna_lang: 'en', zelna_nup_auto: '0' } }),
    world.person('boris'),
  ]) as [Person, Person]
})
afterAll(async () => {
  await world?.end()
  rmSync(home, { recursive: true, force: true })
})
const ready = (page: Page) => page.locator('#relWarn[data-kind=nup-ready]')

test('a signed release is fetched from three relays at once, though one of them lies and one is slow', async () => {
  const { page } = anna
  await addressOf(page)
  await page.click('#brandBtn')
  await page.click('#btnAboutUpd')
  await page.locator('#nupStatusLine', { hasText: 'Version 99.1.0 is available' }).waitFor()
  const before = houses.map(({ way }) => way.down)
  await page.click('#btnNupDownload')
  await page.locator('#nupStatusLine', { hasText: 'ready to install' }).waitFor()
  for (const [at, { way }] of houses.entries()) expect(way.down - before[at]!).toBeGreaterThan(65_000)
  expect(readFileSync(join(home, 'anna', 'updates', 'release')).equals(file)).toBe(true)
  await page.locator('#mUpdate [data-close]').click()
  await ready(page).filter({ hasText: 'Calls ring sooner.' }).waitFor()
})

test('while the disk is full nothing is installed, and what was written leaves as soon as there is room', async () => {
  const { page } = anna
  await add(page, await addressOf(boris.page))
  await write(page, 'Hello')
  await openFirstChat(boris.page)
  await write(boris.page, 'Hi')
  await bubble(page, 'Hi').waitFor()
  const write_ = desktop.methods['zelna_vault_write']!
  desktop.methods['zelna_vault_write'] = () => { throw new Refusal('too-large') }
  await page.fill('#text', 'Later')
  await glimpse(page, '.toast', 'could not be installed', () => page.click('#nupBAct'))
  await page.press('#text', 'Enter')
  expect(desktop.updater.installed).not.toBe('99.1.0')
  await bubble(page, 'Later').waitFor()
  desktop.methods['zelna_vault_write'] = write_
  await bubble(boris.page, 'Later').waitFor()
})

test('it is installed only after everything was saved: killed at that moment, the client loses and repeats nothing', async () => {
  const { page } = anna
  await ready(page).waitFor()
  const died = new Promise<void>((dead) => { desktop.updater.relaunch = () => void anna.kill().then(dead) })
  await writeNotes(page, 12)
  await page.click('#nupBAct')
  await died
  await anna.open()
  await openFirstChat(anna.page)
  const notes = Array.from({ length: 12 }, (_, at) => `Note ${at}`)
  for (const [{ page: reader }, dash] of [[anna, '- '], [boris, '']] as const) {
    await expect.poll(async () => (await talk(reader)).filter((text) => text.includes('Note')), { timeout: PATIENCE_MS }).toEqual(notes.map((note) => dash + note))
  }
  expect(desktop.updater.installed).toBe('99.1.0')
})

test('a release that somebody else signed is refused, and the next true one comes by itself', async () => {
  const { page } = anna
  const release = async (version: string, key: string) => {
    for (const { folder, restart } of houses) {
      publish(folder, key, { seq: 9, version }, { windows: file })
      await restart()
    }
  }
  const forger = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }) as string
  await release('100.0.0', forger)
  await expect.poll(() => desktop.updater.refused, { timeout: PATIENCE_MS }).toContain('sig')
  await page.click('#brandBtn')
  await page.click('#btnAboutUpd')
  await page.locator('#nupStatusLine', { hasText: 'its publisher signed' }).waitFor()
  await page.click('#nupAuto')
  await release('99.2.0', inject('built').releaseKey!)
  await ready(page).filter({ hasText: 'Version 99.2.0' }).waitFor()
})
