/*
 * Checks how a device picks relays from its saved book and when it borrows them. The first half
 * works on made-up rows: addresses, the limits of a copy and repeated draws. The second runs five
 * relay servers on this machine, the first as the person's own and the others reached through
 * invented public names, and drives `watchPool` by hand through outage, switch and return. Its two
 * runs share the servers and the pool, so each must leave the own relay up again.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { IDBFactory } from 'fake-indexeddb'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { startRelay, type Relay } from '../../relay/index.ts'
import { plugIndexedDB } from '../base/indexed.ts'
import { sleep, waits } from '../base/time.ts'
import { coreInit } from '../core/index.ts'
import { state } from '../state/state.ts'
import { canBorrow, keepBook, switchBorrowing, watchPool } from './borrowing.ts'
import { draw, isAddress, keepReserve, noteAsked, readCopy, renewed, type Copy, type Listed, type Row } from './catalogue.ts'
import { isDirRelay } from './directory.ts'
import { bringUpAll } from './pool.ts'
import { relays, relayUp } from './relays.ts'
import { currentServersText } from './servers.ts'
import { plugShell, type ShellEngine } from './shell.ts'
import { pageSocket } from './sockets.ts'
import type { RelaySocket } from './types.ts'
import { plugWorld } from './world.ts'

/**
 * Hexadecimal with leading zeros: digits(10, 4) gives '000a'.
 */
const digits = (number: number, length: number) => number.toString(16).padStart(length, '0')
/**
 * Rows with different `i` differ in key, group, operator and address, so a test that wants a clash
 * must ask for it through `change`.
 */
const listed = (i: number, change: Partial<Listed> = {}): Listed =>
  ({ key: digits(i + 1, 64), group: digits(i, 16), operator: digits(i, 32), level: i % 2, addresses: [`r${i}.relays.net:443`], ...change })
const none = readCopy(null)
const copyOf = (rows: readonly Listed[]): Copy => renewed(none, 'book', rows, new Set(), 1)!

// Refused here are a bare IP, a single label, a capital letter, a port with a leading zero or
// above 65535, a leading hyphen, and the endings .onion and .test.
test.each([
  ['relay.zelna.net:443', true], ['a.xn--p1ai:9099', true], ['relay.onion:443', false], ['10.0.0.1:443', false], ['relay:443', false],
  ['Relay.net:443', false], ['relay.net:0443', false], ['relay.net:70000', false], ['-a.net:1', false], ['relay.test:443', false],
])('%s may be called: %s', (address, may) => expect(isAddress(address)).toBe(may))

describe('the copy of the book', () => {
  test('gives nobody with many relays a bigger share, and stays bounded', () => {
    const many = Array.from({ length: 40 }, (_, i) => listed(i, { operator: digits(7, 32) }))
    // The forty differ in key, group and address and share only their operator, yet of 42 rows no
    // more than four stay.
    expect(copyOf([...many, listed(50), listed(51)]).rows.length).toBe(4)
    expect(copyOf(Array.from({ length: 300 }, (_, i) => listed(i))).rows.length).toBe(128)
    // A row whose only address is refused drops out entirely.
    expect(copyOf([listed(1, { addresses: ['localhost:1'] }), listed(2)]).rows.map(({ k }) => k)).toEqual([listed(2).key])
  })

  test('a device that reaches nobody all day asks the same sixteen', () => {
    const copy = copyOf(Array.from({ length: 100 }, (_, i) => listed(i)))
    const asked = new Set<string>()
    for (let round = 0; round < 10; round++) {
      // The ten rounds fall at 1 ms to 9001 ms, well within one day, so the rows drawn must come
      // from the same small set.
      const drawn = draw(copy, new Set(), 8, round * 1000 + 1)
      noteAsked(copy, drawn.map(({ k }) => k), round * 1000 + 1)
      for (const { k } of drawn) asked.add(k)
      // Rows four and five of the first draw become the reserve; each later draw must begin with
      // these two, in this order.
      if (round === 0) keepReserve(copy, drawn.slice(3, 5) as Row[])
      else expect(drawn.slice(0, 2)).toEqual(copy.keep)
    }
    expect(asked.size).toBe(16)
    // Two days on, at least one relay outside the sixteen must turn up, or a device with sixteen
    // dead ones would stay stuck.
    expect(draw(copy, new Set(), 8, 2 * 86_400_000).some(({ k }) => !asked.has(k))).toBe(true)
  })
})

describe('when every relay of the person’s own falls silent', () => {
  // Shortens the waits that go through `span`: the 15 s before lent relays are released become 300
  // ms. The deadlines given to `watch` are compared with the real clock and stay as written.
  const SCALE = 0.02
  let folders: string[]
  let houses: Relay[]
  const hosts = new Map<string, string>()
  // Port 0 lets the system choose a free one. A restart passes the old port and the same folder,
  // so the person's saved line still leads there.
  const start = (i: number, port = 0) => startRelay({ data: folders[i]!, port })
  const up = () => relays.filter(relayUp)

  beforeAll(async () => {
    await coreInit()
    plugIndexedDB(new IDBFactory())
    waits.scale = SCALE
    state.fileKey = new Uint8Array(32)
    folders = await Promise.all(Array.from({ length: 5 }, () => mkdtemp(join(tmpdir(), 'zelna-lent-'))))
    houses = await Promise.all(folders.map((_, i) => start(i)))
    // The catalogue refuses local addresses, so houses 1 to 4 are listed under public names and
    // led back here when dialled. House 0 is the own relay and is dialled by its real address.
    for (const i of [1, 2, 3, 4]) hosts.set(`wss://r${i}.relays.net`, `ws://127.0.0.1:${houses[i]!.port}`)
    const [main, key] = houses[0]!.line.split('?key=')
    plugWorld({
      config: (name) => ({ ZELNA_RELAY: main, ZELNA_SERVER_KEY: key } as Record<string, string>)[name] ?? '',
      webSocket(address) {
        const [url] = address.split('?')
        const socket = new WebSocket(hosts.get(url!) ?? address)
        socket.binaryType = 'arraybuffer'
        return socket as unknown as RelaySocket
      },
    })
    // Each row needs the true key of its server for the handshake. House 0 is listed too, but
    // `borrow` leaves out keys already in the pool, so four of the five get asked.
    await keepBook('book', houses.map(({ line }, i) => listed(i, { key: line.split('?key=')[1]! })))
  })
  // Channels close first, then the servers stop, and only then do the folders go that they write
  // to.
  afterAll(async () => {
    waits.scale = 1
    for (const relay of relays) for (const channel of [relay.idCh, relay.anonCh]) channel.close()
    await Promise.all(houses.map((house) => house.stop()))
    await Promise.all(folders.map((folder) => rm(folder, { recursive: true })))
  })

  // Filled by `prepare` alone. A dial to any other address throws, so the run with this engine
  // succeeds only if candidates are announced before their first hello.
  const allowed = new Set<string>()
  const logged: string[] = []
  const desktop: ShellEngine = {
    platform: 4, secureOnly: true, transport: () => 'clearnet', specs: () => [], plainWsBlocked: () => false, errorHint: () => 0,
    exposed: () => false, log: (kind, message) => void (kind === 'policy' && logged.push(message)), connectMs: () => 30_000,
    prepare: async (urls) => urls.forEach((url) => allowed.add(url)),
    openSocket(relay) {
      if (!allowed.has(relay.url)) throw new Error('not allowed')
      return pageSocket(relay)
    },
  }

  test.each([['', null], [', also where an engine lets nobody pass that it was not told of', desktop]])(
    'three others step in, and leave when one is back; with the switch off nobody is asked%s', async (_where, engine) => {
    plugShell(engine)
    expect(await canBorrow()).toBe(true)
    await bringUpAll(currentServersText())
    expect(up().length).toBe(1)
    const { port } = houses[0]!
    await houses[0]!.stop()
    switchBorrowing(false)
    // Stands in for the timer that runs `watchPool`. The condition is asked once more after the
    // deadline, so a change in the last round still counts.
    const watch = async (until: () => boolean, ms: number) => {
      for (const end = Date.now() + ms; Date.now() < end && !until();) {
        await watchPool()
        await sleep(50)
      }
      return until()
    }
    // The outage is already being timed while the switch is off, but no attempt is noted, so
    // borrowing can start soon after it is turned on.
    expect(await watch(() => up().length > 0, 1500)).toBe(false)
    switchBorrowing(true)
    expect(await watch(() => up().length === 3, 15_000)).toBe(true)
    expect(up().every(isDirRelay)).toBe(true)
    houses[0] = await start(0, port)
    // Lent relays must leave the list, not merely lose their sockets, hence the check of both
    // counts.
    expect(await watch(() => up().length === 1 && relays.length === 1, 30_000)).toBe(true)
    expect(up().some(isDirRelay)).toBe(false)
    plugShell(null)
    // The length of the outage varies from run to run, so 'no relay for 3 s' is compared as 'no
    // relay for n s'. The other lines do not end in seconds and stay untouched.
    if (engine) expect(logged.map((line) => line.replace(/\d+ s$/, 'n s'))).toEqual([
      'fallback: 4 relay(s) of the chain catalogue asked — no relay for n s',
      'fallback: 4 of 4 catalogue relay(s) answered, 3 joined the pool',
      'fallback: an own relay is back — catalogue relays released',
    ])
  })
})
