// @module-tag long
/** Who is forced to open Zelna, on whatever line and in whatever home: the account is erased, and the friend is called. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Caller, dial, keyOf } from '../relay/caller.ts'
import { androidShell, type AndroidShell } from '../shells/android/index.ts'
import type { ShellProcess } from '../shells/bridge.ts'
import { desktopShell } from '../shells/desktop/index.ts'
import { dec } from '../src/base/bytes.ts'
import { DAY_MS } from '../src/base/time.ts'
import { account_new, coreInit, env_accept, queue_card_ext, req_fetch_queue, req_register_queue } from '../src/core/index.ts'
import { decodeRequest } from '../src/wire/index.ts'
import { CALL_HERE, called } from './abroad.ts'
import { exportAccount, importAccount } from './account-file.ts'
import { doorTo, type Door } from './slow-line.ts'
import { add, addressOf, ask, bubble, PATIENCE_MS, setPassword, unlock, wired, write } from './steps.ts'
import { NAMED, openWorld, PHONE, type Look, type Person, type RelayHouse, type World } from './world.ts'

const PASSWORD = 'Klyuch-Ot-Dachi-7'
const EMERGENCY = 'Vse-Zabyto-9!'
const home = mkdtempSync(join(tmpdir(), 'zelna-help-'))
beforeAll(() => coreInit())
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))

const shells = new Map<string, ShellProcess>()
const started = <T extends ShellProcess>(name: string, shell: T): T => {
  shells.set(name, shell)
  return shell
}
const HOMES: Record<string, (name: string, folder: string) => Look> = {
  browser: () => ({}),
  android: (name, folder) => ({ size: PHONE, shell: () => started(name, androidShell(folder)) }),
  windows: (name, folder) => ({ shell: () => started(name, desktopShell(folder)) }),
  linux: (name, folder) => ({ shell: () => started(name, desktopShell(folder, { system: 'linux' })) }),
}
const PLACES = Object.keys(HOMES)

const enter = (world: World, name: string, look: Look = {}): Promise<Person> => {
  const at = HOMES[name.split('-')[0]!]!(name, mkdtempSync(join(home, name)))
  return world.person(name, { ...at, ...look, language: 'en', stored: { zelna_lang: 'en', ...look.stored } })
}

/** From now on there is somebody to call, with the person's own name as words, and the client is locked. */
async function prepare({ page }: Person, name: string, address: string): Promise<void> {
  const told = name.startsWith('android') && page.locator('.dialog .btn').click()
  await setPassword(page, PASSWORD, EMERGENCY)
  await told
  await page.fill('#sosAddr', address)
  await page.fill('#sosMsg', name)
  await page.click('#sosSave')
  await page.waitForSelector('#mSos', { state: 'hidden' })
  await page.reload()
  await page.locator('#unlockPass:focus').waitFor()
}

/** Once the account is erased. */
async function force({ page }: Person): Promise<void> {
  await unlock(page, EMERGENCY)
  await page.waitForFunction(() => localStorage.getItem('zelna_born') && !['zelna_panic', 'zelna_sos'].some((key) => localStorage.getItem(key)))
}

/** A friend whose queue is read as they would when they open Zelna. */
class Friend {
  readonly account = account_new()
  readonly address = queue_card_ext(this.account, 0n, true)
  readonly #heard = new Set<string>()

  async #ask({ line }: RelayHouse, request: Uint8Array) {
    const caller = await Caller.connect(dial(line), keyOf(line))
    await caller.ask({ kind: 'Hello', anonymous: true })
    const answer = await caller.ask(decodeRequest(request))
    caller.close()
    return answer
  }

  async heard(relays: readonly RelayHouse[]): Promise<string[]> {
    for (const relay of relays) {
      await this.#ask(relay, req_register_queue(this.account, 0n, true, keyOf(relay.line)))
      const answer = await this.#ask(relay, req_fetch_queue(this.account, 0n, keyOf(relay.line), 0))
      if (answer.kind === 'Envelopes') for (const envelope of answer.envelopes) this.#heard.add(dec(env_accept(this.account, envelope).plaintext))
    }
    return [...this.#heard]
  }
}

test('on lines of 50 to 1,000 ms there and back', async () => {
  const friend = new Friend()
  const world = await openWorld()
  let there = 0
  const doors: Door[] = await Promise.all(world.relays.map((relay) => doorTo(relay, () => there)))
  try {
    const zelna_servers = doors.map(({ line }) => line).join('\n')
    await friend.heard(world.relays)
    for (const ms of [50, 300, 700, 1000]) {
      there = 0
      const names = PLACES.map((place) => `${place}-${ms}`)
      const people = await Promise.all(names.map(async (name) => {
        const person = await enter(world, name, { stored: { zelna_servers } })
        await addressOf(person.page)
        await prepare(person, name, friend.address)
        return person
      }))
      there = ms
      await Promise.all(people.map(force))
      const heard = (await friend.heard(world.relays)).join()
      expect(names.filter((name) => !heard.includes(name))).toEqual([])
      await Promise.all(people.map((person) => person.close()))
    }
  } finally {
    for (const door of doors) door.close()
    await world.end()
  }
}, 8 * PATIENCE_MS)

test('though the app is killed before anybody heard, and no relay answers until later', async () => {
  const friend = new Friend()
  const world = await openWorld()
  try {
    await friend.heard(world.relays)
    const people = await Promise.all(PLACES.map(async (name) => {
      const person = await enter(world, name)
      await addressOf(person.page)
      await prepare(person, name, friend.address)
      return person
    }))
    await Promise.all(world.relays.map((relay) => relay.stop()))
    await Promise.all(people.map(async (person) => {
      // Killed too early the account is still there, and so is its emergency password.
      for (let isErased = false; !isErased;) {
        await unlock(person.page, EMERGENCY)
        await person.page.waitForFunction(() => !localStorage.getItem('zelna_panic'))
        await person.page.waitForTimeout(Math.random() * 500)
        await person.kill()
        await person.open()
        isErased = await Promise.race([wired(person.page).then(() => true), person.page.locator('#unlockPass:focus').waitFor().then(() => false)])
      }
    }))
    await Promise.all(world.relays.map((relay) => relay.restart()))
    await expect.poll(async () => {
      const heard = (await friend.heard(world.relays)).join()
      return PLACES.filter((name) => !heard.includes(name))
    }, { timeout: 2 * PATIENCE_MS, interval: 5000 }).toEqual([])
  } finally {
    await world.end()
  }
}, 8 * PATIENCE_MS)

/** What phones and desktops find abroad by its name stands on this machine, and speaks no TLS. */
function abroad(name: string, relays: readonly RelayHouse[]): void {
  const shell = shells.get(name)
  if (shell?.platform === 'desktop') void shell.methods['zelna_net_allow']!({ specs: relays.map(({ line }) => line.split('?')[0]) } as never)
  if (shell?.platform !== 'android') return
  const { engine } = shell as AndroidShell
  const take = engine.take.bind(engine)
  engine.take = (text) => {
    const frame = Buffer.from(text, 'base64')
    const target = frame[0] === 1 && JSON.parse(frame.subarray(5).toString()) as { kind: string; host: string }
    if (!target || !target.host.endsWith('.zelna.net')) return take(text)
    const here = JSON.stringify({ ...target, kind: 'ws', host: target.host.replace('zelna.net', 'localhost') })
    take(Buffer.concat([frame.subarray(0, 5), Buffer.from(here)]).toString('base64'))
  }
}

test('while all of the own relays are away', async () => {
  const friend = new Friend()
  const world = await openWorld({ ...NAMED, called })
  try {
    const others = world.relays.slice(3)
    const people = await Promise.all(PLACES.map(async (name) => {
      const person = await enter(world, name, { before: [CALL_HERE] })
      const { page } = person
      await addressOf(page)
      await prepare(person, name, friend.address)
      // The book of relays comes after a while, and the alert is made anew after each start.
      for (let lent = 0; !lent;) {
        await page.reload()
        await unlock(page, PASSWORD)
        await page.waitForSelector('#mUnlock', { state: 'hidden' })
        for (const until = Date.now() + 20_000; !lent && Date.now() < until; await page.waitForTimeout(500)) {
          lent = (await ask<{ lent: string[] }>(page, 'sosPlanStored')).lent.length
        }
      }
      await page.reload()
      await page.locator('#unlockPass:focus').waitFor()
      abroad(name, others)
      return person
    }))
    await Promise.all(world.relays.slice(0, 3).map((relay) => relay.stop()))
    await Promise.all(people.map(force))
    const heard = (await friend.heard(others)).join()
    expect(PLACES.filter((name) => !heard.includes(name))).toEqual([])
  } finally {
    await world.end()
  }
}, 8 * PATIENCE_MS)

/** Days ahead, from the next load on. */
const AHEAD = `{
  const real = Date.now.bind(Date)
  Date.now = () => real() + Number(localStorage.getItem('ahead'))
}`
const setAhead = (page: Page, ms: number): Promise<void> => page.evaluate((by) => localStorage.setItem('ahead', String(by)), ms)

/** Who of them has called, as this client shows it. */
async function callersAt(page: Page, names: readonly string[]): Promise<string[]> {
  const seen = new Set<string>()
  for (const until = Date.now() + PATIENCE_MS; seen.size < names.length && Date.now() < until; await page.waitForTimeout(1000)) {
    for (const key of await ask<string[]>(page, 'contactKeys')) {
      await ask(page, 'selectKey', key)
      for (const text of await page.locator('.panicbubble').allInnerTexts()) for (const name of names) if (text.includes(name)) seen.add(name)
    }
  }
  return names.filter((name) => seen.has(name))
}

test.each(['took back the link', 'moved to another device', 'restored an older copy', 'was away for 40 days'])('after the friend %s', async (what) => {
  let ahead = 0
  const world = await openWorld({ count: 3, clock: () => Date.now() + ahead })
  try {
    let boris = await enter(world, 'browser-boris', { before: [AHEAD] })
    await addressOf(boris.page)
    const copy = what === 'restored an older copy' && await exportAccount(boris.page, PASSWORD)
    const label = await ask(boris.page, 'wlMint', 'Friends')
    const [{ url }] = await ask<[{ url: string }]>(boris.page, 'wlLinks')
    const links = new Map<string, string>()
    const people = await Promise.all(PLACES.map(async (name) => {
      const person = await enter(world, name, { before: [AHEAD] })
      await addressOf(person.page)
      await add(person.page, url)
      links.set(name, (await ask<{ cardOf: string }>(person.page, 'contactView')).cardOf)
      await write(person.page, `Hello from ${name}`)
      return person
    }))
    for (const [at, name] of PLACES.entries()) {
      await boris.page.locator('#contacts .contact', { hasText: `Hello from ${name}` }).click()
      await write(boris.page, `Hi ${name}`)
      await bubble(people[at]!.page, `Hi ${name}`).waitFor()
      // Boris tells his own address a moment after his first answer. An alert that was sealed before goes where his link leads.
      const shown = () => ask<{ cardOf: string }>(people[at]!.page, 'contactView')
      await expect.poll(async () => (await shown()).cardOf, { timeout: PATIENCE_MS }).not.toBe(links.get(name))
    }
    await Promise.all(people.map((person, at) => prepare(person, PLACES[at]!, url)))
    if (what === 'took back the link') expect(await ask(boris.page, 'wlRevoke', label)).toBe(true)
    else if (what === 'was away for 40 days') {
      await setAhead(boris.page, ahead = 40 * DAY_MS)
      await boris.close()
      for (const { page } of people) {
        await setAhead(page, ahead)
        await page.reload()
      }
    } else {
      const file = copy || await exportAccount(boris.page, PASSWORD)
      await boris.close()
      boris = await enter(world, 'browser-boris2', { before: [AHEAD] })
      await boris.page.waitForSelector('#mProfile.show')
      await importAccount(boris.page, file, PASSWORD)
      await unlock(boris.page, PASSWORD)
    }
    await Promise.all(people.map(force))
    if (!boris.isOpen) await boris.open()
    expect(await callersAt(boris.page, PLACES)).toEqual(PLACES)
  } finally {
    await world.end()
  }
}, 8 * PATIENCE_MS)
