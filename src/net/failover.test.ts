import { generateKeyPairSync, sign } from 'node:crypto'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { b64enc } from '../base/base64.ts'
import { enc, gConcat } from '../base/bytes.ts'
import { device, memoryStore } from '../base/device.ts'
import { coreInit } from '../core/index.ts'
import { LABELS } from '../core/labels.ts'
import { ingestRelayListBlob, maybeFailover, seedCachedFallback } from './failover.ts'
import { HandClock, plugRelays } from './harness.fixture.ts'
import { bringUpAll } from './pool.ts'
import { _fbRelaySpecs, relays } from './relays.ts'
import { plugShell, type ShellEngine } from './shell.ts'
import { plugWorld } from './world.ts'

/** The build believes this publisher. */
const publisher = vi.hoisted(() => {
  const { generateKeyPairSync } = process.getBuiltinModule('node:crypto')
  const pair = generateKeyPairSync('ed25519')
  const relayList = pair.publicKey.export({ format: 'der', type: 'spki' }).subarray(-32).toString('hex')
  Object.assign(globalThis, { __PUBLISHER_KEYS__: { relayList } })
  return pair.privateKey
})

const keyOf = (n: number) => n.toString(16).padStart(64, 'A')
const relay = (n: number) => ({ addr: `r${n}.test:443`, key: keyOf(n) })
const specOf = (n: number) => `wss://r${n}.test?key=${keyOf(n).toLowerCase()}`

function signed(version: number, entries: unknown[], key = publisher): string {
  const body = enc(JSON.stringify({ version, issued_at: 1, relays: entries }))
  return b64enc(gConcat(body, new Uint8Array(sign(null, gConcat(LABELS.relayList, body), key))))
}

const ends: (() => void)[] = []
let clock: HandClock
let config: Record<string, string>

beforeAll(() => coreInit())
beforeEach(() => {
  device.plug(memoryStore())
  _fbRelaySpecs.length = 0
  clock = new HandClock()
  config = {}
  ends.push(
    plugRelays(clock, {}),
    plugWorld({ config: (name) => config[name] ?? '', page: () => ({ https: true, host: 'zelna.test' }) }),
  )
})
afterEach(async () => {
  await bringUpAll('')
  for (const end of ends.splice(0).reverse()) end()
})

test('a signed list adds its usable relays, at most sixteen, and is believed again at the next start', () => {
  const list = signed(4, [relay(1), { addr: 'r9.test:443', key: 'ab' }, null, relay(1), ...Array.from({ length: 20 }, (_, n) => relay(n + 20))])
  expect(ingestRelayListBlob(` ${list}\n`, false)).toBe(true)
  expect([_fbRelaySpecs.length, ..._fbRelaySpecs.slice(0, 2)]).toEqual([16, specOf(1), specOf(20)])
  _fbRelaySpecs.length = 0
  seedCachedFallback()
  expect(_fbRelaySpecs).toHaveLength(16)
})

test('a forged or an older list changes nothing', () => {
  expect(ingestRelayListBlob(signed(4, [relay(1)]), false)).toBe(true)
  const forged = signed(9, [relay(2)], generateKeyPairSync('ed25519').privateKey)
  for (const refused of [forged, signed(3, [relay(2)]), 'no base64!', '']) expect(ingestRelayListBlob(refused, false)).toBe(false)
  expect([_fbRelaySpecs, device.get('zelna_relaylist_ver')]).toEqual([[specOf(1)], '4'])
  expect(ingestRelayListBlob(signed(4, [relay(2)]), false)).toBe(true)
})

test('a whole pool that stays down is helped after 25 seconds, then less and less often', async () => {
  config.ZELNA_RELAY_FALLBACK_URLS = 'https://a.test/list https://b.test/list'
  const start = clock.now
  const asked: [number, string][] = []
  ends.push(plugWorld({
    fetchText: async (url) => {
      asked.push([Math.round((clock.now - start) / 1000), url.slice(8, 9)])
      return asked.length === 6 ? signed(1, [relay(7)]) : null
    },
  }))
  device.set('zelna_servers', specOf(1))
  await bringUpAll(specOf(1))
  for (let second = 0; second < 400; second += 5) {
    maybeFailover()
    await clock.pass(5000)
  }
  expect(asked).toEqual([[25, 'a'], [25, 'b'], [30, 'a'], [30, 'b'], [90, 'a'], [90, 'b'], [390, 'a'], [390, 'b']])
  expect(relays.map(({ spec }) => spec)).toEqual([specOf(1), specOf(7)])
})

test('a clock that is set back during an outage holds up no help', async () => {
  config.ZELNA_RELAY_FALLBACK_URLS = 'https://a.test/list'
  const fetchText = vi.fn(async () => null)
  ends.push(plugWorld({ fetchText }))
  const asked = async (seconds: number): Promise<number> => {
    fetchText.mockClear()
    for (let second = 0; second < seconds; second += 5) {
      maybeFailover()
      await clock.pass(5000)
    }
    return fetchText.mock.calls.length
  }
  expect(await asked(600)).toBeGreaterThan(0)
  ends.push(plugWorld({ now: () => clock.now - 3 * 3_600_000 }))
  expect(await asked(600)).toBeGreaterThan(0)
})

test('while the proxy that hides this device is not in force nobody is asked for a list', async () => {
  config.ZELNA_RELAY_FALLBACK_URLS = 'https://a.test/list'
  let exposed = true
  const fetchText = vi.fn(async () => null)
  plugShell({ transport: () => 'auto', exposed: () => exposed, fetchText } as unknown as ShellEngine)
  const wait = async (): Promise<void> => {
    for (let second = 0; second < 1000; second += 5) {
      maybeFailover()
      await clock.pass(5000)
    }
  }
  await wait()
  const asked = fetchText.mock.calls.length
  exposed = false
  await wait()
  plugShell(null)
  expect([asked, fetchText.mock.calls.length > 0]).toEqual([0, true])
})
