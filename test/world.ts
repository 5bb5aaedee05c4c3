/**
 * A world of its own: three real relays, the page as it is deployed, and people with browsers of their own.
 *
 *   const world = await openWorld()       // or openWorld(NAMED): seven relays, three of them known to the page, and names
 *   const anna = await world.person('anna')
 *   await anna.page.click('#btnAdd')
 *   await world.relays[0].stop()          // and restart(): same key, same mail, same port
 *   await anna.kill(); await anna.open()  // a power cut, then the same profile again
 *   await world.end()                     // fails if a page met an error that nobody took out of its `troubles`
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import type { Page } from 'playwright-core'
import { inject } from 'vitest'
import { startRelay, type Relay, type RelayOptions } from '../relay/index.ts'
import { writePage } from '../scripts/deploy.ts'
import { flagsFor } from '../scripts/flags.ts'
import { keepKeyAlone } from '../scripts/relays.ts'
import { servePage } from '../scripts/serve.ts'
import { trialGenesis } from '../scripts/trial.ts'
import { bridge, type ShellProcess } from '../shells/bridge.ts'
import { openChromium, type Browser } from './chromium.ts'
import type { FirstRegistry } from './registry1.ts'
import { PATIENCE_MS } from './steps.ts'

export interface RelayHouse {
  line: string
  stop(): Promise<void>
  restart(): Promise<void>
  /** Of a relay that is stopped: all but its key is lost. */
  loseDisk?(): void
}

export interface Look {
  /** Default: 1280 by 800, a desktop. `PHONE` is the other size that everything has to work in. */
  size?: { width: number; height: number }
  language?: string
  /** Where the first visit begins; default "/". */
  path?: string
  /** Keys of the device store, there before the first start. */
  stored?: Record<string, string>
  /** A sound file that the microphone hears, over and over. */
  microphone?: string
  /** What the camera sees, over and over: JPEG pictures in one file, which may still be missing while nobody looks. */
  camera?: string
  /** Started as an application of its own, without a browser around it. */
  installed?: boolean
  /** The page lives in a shell: called at each start of the app. */
  shell?: () => ShellProcess
  /** More words for the browser's command line. */
  flags?: readonly string[]
  /** What a test puts into every page ahead of the page's own code. */
  before?: readonly (string | (() => void))[]
}
export const PHONE = { width: 390, height: 844 }

export interface Person {
  readonly page: Page
  readonly isOpen: boolean
  /** Errors of this person's pages, of their console and their policy. Empty it where one is expected. */
  readonly troubles: string[]
  /** The folder with all that the browser keeps. */
  readonly profile: string
  /** The same profile again, at the page's address or another one of it. */
  open(path?: string): Promise<Page>
  close(): Promise<void>
  kill(): Promise<void>
}

/** The page's files, without the relays that it is to use. */
export interface Built {
  folder: string
  startFiles: string[]
  /** With it every world signs its page. */
  releaseKey?: string
}

export interface World {
  readonly url: string
  /** The served files: change one, and the next request gets the change. */
  readonly folder: string
  readonly relays: readonly RelayHouse[]
  /** The server of the page alone; it knows the files that are there when it starts. */
  readonly site: { stop(): Promise<void>; restart(): Promise<void> }
  readonly people: readonly Person[]
  /** Of a network with names: codes of 100 V each, which the first block gives away. */
  readonly vouchers: readonly string[]
  person(name: string, look?: Look): Promise<Person>
  end(): Promise<void>
}

/** A network of which the page knows some relays only. */
export interface Network {
  count: number
  known?: number
  /** They keep a registry of names, which is new. */
  names?: boolean
  /** The name that their registry gives to strangers. A page refuses those of this machine. */
  called?(host: string): string
  /** Of the relays, in milliseconds: a test may put it forward. */
  clock?(): number
  /** They keep the first registry of names, for which the page has to be built. */
  first?: FirstRegistry
}
/** The least in which names can be registered. */
export const NAMED: Network = { count: 7, known: 3, names: true }

/** Those of this test file that still stand. */
export const worlds = new Set<World>()

/**
 * `relayed`: how many relays to open, or those that stand already, with the `founding` file of their names where they keep any.
 * Outside of a test the page has to be `built` by the caller.
 */
export async function openWorld(relayed: number | Network | readonly RelayHouse[] = 3, built: Built = inject('built'), founding?: Uint8Array): Promise<World> {
  const home = mkdtempSync(join(tmpdir(), 'zelna-world-'))
  const network = typeof relayed === 'number' ? { count: relayed } : 'count' in relayed ? relayed : undefined
  const { relays, genesis } = network ? await openRelays(home, network) : { relays: relayed as readonly RelayHouse[], genesis: founding }
  const lines = relays.slice(0, network?.known).map(({ line }) => line)
  const folder = join(home, 'page')
  cpSync(built.folder, folder, { recursive: true })
  writePage(folder, built.startFiles, flagsFor(lines, {}), { releaseKey: built.releaseKey, names: genesis && { genesis } })
  let server: Server = await servePage(folder, 0)
  const { port } = server.address() as AddressInfo
  const url = `http://localhost:${port}`
  const site = {
    async stop() {
      server.closeAllConnections()
      await new Promise((done) => server.close(done))
    },
    async restart() {
      await site.stop()
      server = await servePage(folder, port)
    },
  }
  const people: Person[] = []
  const opened: World = {
    url,
    folder,
    relays,
    site,
    people,
    vouchers: network?.names ? readFileSync(join(home, 'genesis.vouchers'), 'utf8').trim().split('\n') : [],
    async person(name, look) {
      const person = await meet(join(home, name), url, look)
      people.push(person)
      return person
    },
    async end() {
      worlds.delete(opened)
      await Promise.all(people.map((person) => person.kill()))
      await site.stop()
      await Promise.all(relays.map((relay) => relay.stop()))
      rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
      const troubles = people.flatMap((person) => person.troubles.map((trouble) => `${basename(person.profile)}: ${trouble}`))
      if (troubles.length) throw new Error(troubles.join('\n'))
    },
  }
  worlds.add(opened)
  return opened
}

/** Each passes on to the others what people lay. */
async function openRelays(home: string, { count, names, called, clock, first }: Network): Promise<{ relays: RelayHouse[]; genesis: Uint8Array | undefined }> {
  const shared: Shared = { lines: [], genesis: undefined, ...(clock && { clock }), ...(first && { registry: (house) => first.join(house.keys).inRelay(house) }) }
  const relays = await Promise.all(Array.from({ length: count }, (_, at) => openRelay(home, `r${at + 1}.localhost`, shared)))
  shared.lines.push(...relays.map(({ line }) => line))
  if (names) shared.genesis = await trialGenesis(join(home, 'genesis'), relays, called && { called })
  if (first) shared.genesis = first.found()
  for (const relay of relays) await relay.join()
  return { relays, genesis: shared.genesis }
}

/** What all relays of a network know of it. */
interface Shared {
  lines: string[]
  genesis: Uint8Array | undefined
  clock?: () => number
  registry?: RelayOptions['registry']
}

async function openRelay(home: string, name: string, shared: Shared): Promise<RelayHouse & { data: string; join(): Promise<void> }> {
  const data = join(home, name)
  const { clock, registry } = shared
  const how = { data, name, ...(clock && { clock }), ...(registry && { registry }) }
  let relay: Relay | undefined = await startRelay(how)
  const { line, port } = relay
  const house = {
    line,
    data,
    async join() {
      await relay?.link(shared.lines)
      if (shared.genesis) await relay?.names(shared.genesis)
    },
    async stop() {
      await relay?.stop()
      relay = undefined
    },
    async restart() {
      relay ??= await startRelay({ ...how, port })
      await house.join()
    },
    loseDisk: () => keepKeyAlone(data),
  }
  return house
}

/** The browser's own news of a relay or a site that is down, or a network that is gone: the page tries again, and tells people itself. */
const UNREACHED = /^WebSocket connection to|net::ERR_(INTERNET_DISCONNECTED|CONNECTION_|EMPTY_RESPONSE)/
/** A window of the browser's own may look for one. */
const isOwnIcon = (url: string): boolean => url.endsWith('/favicon.ico')

async function meet(profile: string, url: string, look: Look = {}): Promise<Person> {
  mkdirSync(profile)
  let browser: Browser | undefined
  let page: Page | undefined
  const troubles: string[] = []
  // In a driven browser questions answer themselves and the first-run sheet stays away, unless these are set.
  const stored = {
    zelna_test_dialogs: '1', zelna_test_onboard: '1',
    // The commands that live with the client for a while want its own pace.
    ...(process.env.VITEST && { zelna_test_strangers: '1' }),
    ...look.stored,
  }

  async function watched(): Promise<Browser> {
    const shell = look.shell?.()
    const opened = await openChromium(profile, [
      ...((await shell?.flags?.(url)) ?? []),
      `--accept-lang=${look.language ?? 'ru'}`,
      ...(look.installed ? [`--app=${url}/icon-192.png`] : []),
      ...(look.camera ? [`--use-file-for-fake-video-capture=${look.camera}`] : []),
      ...(look.flags ?? []),
      ...(look.microphone ? [`--use-file-for-fake-audio-capture=${look.microphone}`] : []),
    ])
    const { context } = opened
    context.setDefaultTimeout(PATIENCE_MS)
    context.on('weberror', (error) => troubles.push(`error: ${error.error().message}`))
    context.on('console', (message) => {
      if (message.type() === 'error' && !UNREACHED.test(message.text()) && !isOwnIcon(message.location().url)) troubles.push(`console: ${message.text()} ${message.location().url}`)
    })
    await context.addInitScript((entries) => {
      try {
        for (const [key, value] of entries) if (localStorage.getItem(key) === null) localStorage.setItem(key, value)
      } catch {
        // A page without a store, such as about:blank.
      }
    }, Object.entries(stored))
    if (shell) await bridge(context, url, shell)
    for (const script of look.before ?? []) await context.addInitScript(script)
    return opened
  }

  const person: Person = {
    get page() {
      if (!page) throw new Error('this browser is closed')
      return page
    },
    get isOpen() {
      return !!page
    },
    troubles,
    profile,
    async open(path = '/') {
      browser ??= await watched()
      page = browser.context.pages()[0] ?? (await browser.context.newPage())
      await page.setViewportSize(look.size ?? { width: 1280, height: 800 })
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
