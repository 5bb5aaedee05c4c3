/*
 * Runs the whole download inside one process, from three relays that hold the same signed release
 * to a shell updater working in a temporary folder. Relays and release are made once for all
 * tests, while each test gets a fresh machine, a fresh pool and an offer already accepted. The
 * tests then start the pump, disturb a relay, the disk or the shell, and wait for the state they
 * expect. `nup`, the pool and `waits.scale` are shared by the module, so they are put back after
 * each test.
 */
import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startRelay, type Relay } from '../../../relay/index.ts'
import { publicHalf } from '../../../scripts/release.ts'
import { publish } from '../../../shells/publish.ts'
import { Updater } from '../../../shells/updater.ts'
import { sleep, waits } from '../../base/time.ts'
import { req_hello } from '../../core/index.ts'
import { makeChannel, nupPollVersion, parseServers, plugWorld, type RelayEntry } from '../../net/index.ts'
import { relays, replacePool } from '../../net/relays.ts'
import { plugUpdater, type NupNative } from '../native.ts'
import { nupCheckNow } from '../offer.ts'
import { nup } from '../state.ts'
import { nupEndJob } from './job.ts'
import { nupResync, nupStartDownload } from './pump.ts'

vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), amSecondary: () => false, vaultInFlight: () => false, keys: {} }))

const home = mkdtempSync(join(tmpdir(), 'zelna-download-'))
const key = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }) as string
/**
 * With chunks of 1000 bytes this makes 61 of them, the last holding a single byte.
 */
const file = randomBytes(60 * 1000 + 1)
const folders = ['r1', 'r2', 'r3'].map((name) => join(home, name))
let servers: Relay[]
let updater: Updater
let native: NupNative
let unplug: () => void

beforeAll(async () => {
  servers = await Promise.all(folders.map((releases) => {
    publish(releases, key, { seq: 3, version: '9.9.9' }, { windows: file }, 1000)
    return startRelay({ port: false, releases })
  }))
})
afterAll(async () => {
  await Promise.all(servers.map((server) => server.stop()))
  rmSync(home, { recursive: true })
})

beforeEach(async () => {
  // Each relay gets a made-up host name whose digit leads back to it: the socket for "r2" is
  // opened at `servers[1]`.
  const lines = servers.map(({ line }, at) => line.replace(/\/\/[^?]+/, `//r${at + 1}.localhost:9099`))
  unplug = plugWorld({ webSocket: (address) => servers[Number(/r(\d)/.exec(address)![1]) - 1]!.connect() })
  updater = new Updater(mkdtempSync(join(home, 'machine-')), 'windows', publicHalf(key))
  const bytes = Buffer.from
  // The methods look up `updater` when they are called, so a test can put a new one in its place,
  // as after a restart, without plugging in again.
  native = {
    platform: 'windows',
    status: async () => updater.status(),
    offer: async (json, signature) => updater.offer(bytes(json), bytes(signature)),
    table: async (table) => updater.table(bytes(table)),
    chunk: async (chunk, at) => updater.chunk(bytes(chunk), at),
    finish: async () => updater.finish(),
    install: async () => updater.install(),
    clear: async () => updater.clear(),
  }
  plugUpdater(native)
  replacePool(parseServers(lines.join('\n'), true).map((spec) => {
    const entry = spec as RelayEntry
    entry.idCh = makeChannel('id', entry)
    entry.anonCh = makeChannel('anon', entry)
    return entry
  }))
  // The order counts: connect, greet, then ask for the version. `nupCheckNow` below finds its
  // offer in what these polls brought.
  for (const relay of relays) {
    await relay.anonCh.connect()
    await relay.anonCh.rpc(req_hello(true))
    await nupPollVersion(relay)
  }
  await nupCheckNow()
  expect(nup.state).toBe('offered')
})
afterEach(() => {
  nupEndJob()
  Object.assign(nup, { state: 'idle', floor: null, descriptor: null, status: null })
  for (const { anonCh } of relays) anonCh.close()
  replacePool([])
  unplug()
  waits.scale = 1
})
const ready = () => vi.waitFor(() => expect(nup.state).toBe('ready'), { timeout: 15_000 })

test('what a relay made up is thrown away, and the relay is asked no more', async () => {
  const [sound, ...others] = folders.map((folder) => join(folder, 'windows.client'))
  // "r+" overwrites in place and the length is the same, so two of the three relays now serve
  // wrong bytes of the right size.
  for (const path of others) writeFileSync(path, randomBytes(file.length), { flag: 'r+' })
  const refused = vi.spyOn(updater, 'chunk')
  // Nobody rests after a first lie.
  waits.scale = 0
  nupStartDownload()
  await ready()
  // The folders serve all tests, so the good bytes are put back.
  for (const path of others) writeFileSync(path, readFileSync(sound!), { flag: 'r+' })
  // Two relays of three lie about every chunk; fewer than 20 refusals shows that they were soon
  // left out. The sound one alone can still bring all 61.
  expect(refused.mock.results.filter(({ value }) => value.error === 'bad-chunk').length).toBeLessThan(20)
  expect(updater.status().job).toMatchObject({ state: 'ready', got: 61 })
})

test('on a full disk nothing is fetched for nothing, and it goes on once there is room', async () => {
  waits.scale = 0.02
  const real = updater.machine.write
  // Every attempt of the shell to write now throws, as on a full disk.
  updater.machine.write = (() => { throw new Error('ENOSPC') }) as never
  const tried = vi.spyOn(updater, 'chunk')
  nupStartDownload()
  await vi.waitFor(() => expect(tried).toHaveBeenCalled())
  await sleep(300)
  // So few attempts in that time show that the pump rests after a refusal instead of fetching on.
  expect(tried.mock.calls.length).toBeLessThan(10)
  updater.machine.write = real
  await ready()
})

test('a shell that was killed goes on with what it had, and one that answers late is not taken for a refusal', async () => {
  let left = 20
  const real = native.chunk
  // The first 20 chunks reach the shell; later ones are answered with a timeout and never stored.
  // `left` falls below zero with the 21st call, which the test waits for.
  native.chunk = async (...all) => (left-- > 0 ? real(...all) : { error: 'timeout' })
  waits.scale = 0.001
  nupStartDownload()
  await vi.waitFor(() => expect(left).toBeLessThan(0))
  // A new updater over the same folder stands for the restarted shell: it must find the 20 chunks
  // there.
  updater = new Updater((updater as unknown as { home: string }).home, 'windows', publicHalf(key))
  expect(updater.status().job!.got).toBe(20)
  const taken = vi.spyOn(updater, 'chunk')
  native.chunk = real
  const finish = native.finish
  // The first call does its work, but its answer is lost. The pump must ask the shell how things
  // stand and finish again, not drop the release.
  native.finish = async () => {
    native.finish = finish
    await finish()
    return { error: 'timeout' }
  }
  await ready()
  // 61 less the 20 kept: each missing chunk was handed over exactly once.
  expect(taken).toHaveBeenCalledTimes(41)
})

test.each([['the next look at the relays', nupCheckNow], ['an installation that failed', nupResync]])('after %s nobody is offered what the shell threw away', async (_case, look) => {
  waits.scale = 0
  nupStartDownload()
  await ready()
  // Empties the shell behind the back of `nup`, which still says "ready".
  updater.wipe()
  await look()
  expect([nup.state, nup.descriptor]).toEqual(['idle', null])
})

test('a release that its publisher called back is not installed, and not taken from a relay that still has it', async () => {
  const word = (folder: string) => [readFileSync(join(folder, 'native.json')), readFileSync(join(folder, 'native.sig'))] as const
  waits.scale = 0
  nupStartDownload()
  await ready()
  const later = join(home, 'called-back')
  // Same version, but a higher `seq`, marked as withdrawn and without files.
  publish(later, key, { seq: 4, version: '9.9.9', withdrawn: true }, {})
  expect(updater.offer(...word(later))).toEqual({ error: 'held' })
  // Evaluated from left to right, after the withdrawal was taken: nothing is left to install, and
  // the release with `seq` 3 now counts as older than the one with 4.
  expect([updater.install(), updater.offer(...word(folders[0]!)), updater.status().job]).toEqual([{ error: 'not-ready' }, { error: 'older' }, undefined])
})
