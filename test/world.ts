/**
 * A world for one test file: three real relays, the page as it is deployed, and people with browsers of their own.
 *
 *   const world = await openWorld()
 *   const anna = await world.person('anna')
 *   await anna.page.click('#btnAdd')
 *   await world.relays[0].stop()          // and restart(): same key, same mail, same port
 *   await anna.kill(); await anna.open()  // a power cut, then the same profile again
 *   expect(anna.troubles).toEqual([])     // errors of the console, of the page, of its policy
 *   await world.end()
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { inject } from 'vitest'
import { startRelay, type Relay } from '../relay/index.ts'
import { writePage } from '../scripts/deploy.ts'
import { flagsFor } from '../scripts/flags.ts'
import { servePage } from '../scripts/serve.ts'
import { openChromium, type Browser } from './chromium.ts'

export interface RelayHouse {
  line: string
  stop(): Promise<void>
  restart(): Promise<void>
}

export interface Look {
  /** Default: 1280 by 800, a desktop. `PHONE` is the other size that everything has to work in. */
  size?: { width: number; height: number }
  language?: string
  /** Where the first visit begins; default "/". */
  path?: string
  /** Keys of the device store, there before the first start. */
  stored?: Record<string, string>
}
export const PHONE = { width: 390, height: 844 }

export interface Person {
  readonly page: Page
  /** Whatever went wrong on this person's page since it was opened. Empty it where a trouble is expected. */
  readonly troubles: string[]
  /** The folder with all that the browser keeps. */
  readonly profile: string
  /** The same profile again, at the page's address or another one of it. */
  open(path?: string): Promise<Page>
  close(): Promise<void>
  kill(): Promise<void>
}

export interface World {
  readonly url: string
  /** The served files: change one, and the next request gets the change. */
  readonly folder: string
  readonly relays: readonly RelayHouse[]
  person(name: string, look?: Look): Promise<Person>
  end(): Promise<void>
}

export async function openWorld(relayCount = 3): Promise<World> {
  const home = mkdtempSync(join(tmpdir(), 'zelna-world-'))
  const relays = await Promise.all(Array.from({ length: relayCount }, (_, at) => openRelay(home, `r${at + 1}.localhost`)))
  const { folder: built, startFiles } = inject('built')
  const folder = join(home, 'page')
  cpSync(built, folder, { recursive: true })
  writePage(folder, startFiles, flagsFor(relays.map(({ line }) => line), {}))
  const server: Server = await servePage(folder, 0)
  const url = `http://localhost:${(server.address() as AddressInfo).port}`
  const people: Person[] = []
  return {
    url,
    folder,
    relays,
    async person(name, look) {
      const person = await meet(join(home, name), url, look)
      people.push(person)
      return person
    },
    async end() {
      await Promise.all(people.map((person) => person.kill()))
      server.closeAllConnections()
      server.close()
      await Promise.all(relays.map((relay) => relay.stop()))
      rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
    },
  }
}

async function openRelay(home: string, name: string): Promise<RelayHouse> {
  const data = join(home, name)
  let relay: Relay | undefined = await startRelay({ data, name })
  const { line, port } = relay
  return {
    line,
    async stop() {
      await relay?.stop()
      relay = undefined
    },
    async restart() {
      relay ??= await startRelay({ data, name, port })
    },
  }
}

async function meet(profile: string, url: string, look: Look = {}): Promise<Person> {
  mkdirSync(profile)
  let browser: Browser | undefined
  let page: Page | undefined
  const troubles: string[] = []
  // In a driven browser questions answer themselves and the first-run sheet stays away, unless these are set.
  const stored = { zelna_test_dialogs: '1', zelna_test_onboard: '1', ...look.stored }

  const person: Person = {
    get page() {
      if (!page) throw new Error('this browser is closed')
      return page
    },
    troubles,
    profile,
    async open(path = '/') {
      browser ??= await openChromium(profile, [`--accept-lang=${look.language ?? 'ru'}`])
      const { context } = browser
      page = context.pages()[0] ?? (await context.newPage())
      await page.setViewportSize(look.size ?? { width: 1280, height: 800 })
      page.removeAllListeners()
      page.on('pageerror', (error) => troubles.push(`error: ${error.message}`))
      page.on('console', (message) => { if (message.type() === 'error') troubles.push(`console: ${message.text()}`) })
      await page.addInitScript((entries) => {
        try {
          for (const [key, value] of entries) if (localStorage.getItem(key) === null) localStorage.setItem(key, value)
        } catch {
          // A page without a store, such as about:blank.
        }
      }, Object.entries(stored))
      await page.goto(url + path)
      return page
    },
    async close() {
      await browser?.close()
      browser = page = undefined
    },
    async kill() {
      await browser?.kill()
      browser = page = undefined
    },
  }
  await person.open(look.path)
  return person
}
