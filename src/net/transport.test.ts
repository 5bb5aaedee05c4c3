import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { coreInit, randomBytes, x25519Public } from '../core/index.ts'
import { HandClock, HandSocket, plugRelays, RelayInHand } from './harness.fixture.ts'
import { _callHeld, bringUpAll, isParked, plugShell, relays, updateStatus, type NetTransport, type RelaySocket, type ShellEngine } from './index.ts'
import { forgetRanking } from './ranking.ts'
import { clocks } from './transport.ts'
import { plugWorld } from './world.ts'

let clock: HandClock
let overlay: RelayInHand
let clear: RelayInHand
const ends: (() => void)[] = []

const newRelay = () => {
  const secret = randomBytes(32)
  const relay = new RelayInHand({ secret, publicKey: x25519Public(secret) })
  relay.answer = () => new Uint8Array(1)
  return relay
}
const tunnel = 'ws://127.0.0.1:18099'
const plain = 'wss://relay.test'

beforeAll(() => coreInit())
beforeEach(() => {
  device.plug(memoryStore())
  forgetRanking()
  Object.assign(clocks, { bootAt: 0, yggDownSince: 0, yggSilentAt: 0, primaryUpSince: 0 })
  clock = new HandClock()
  overlay = newRelay()
  clear = newRelay()
  ends.push(plugRelays(clock, { [tunnel]: () => new HandSocket(overlay), [plain]: () => new HandSocket(clear) }))
})
afterEach(async () => {
  _callHeld.clear()
  plugShell(null)
  await bringUpAll('')
  await clock.pass(100)
  for (const end of ends.splice(0).reverse()) end()
  expect(clock.armed).toBe(0)
})

const up = () => relays.map(({ idCh, anonCh }) => (idCh.ready() && anonCh.ready() ? 'up' : idCh.manualClose ? 'parked' : 'down'))
const list = () => `${tunnel}?key=${overlay.key}\n${plain}?key=${clear.key}`

test('in a browser the second group rests while the first is stable, and stands in at once', async () => {
  device.set('zelna_transport_mode', 'direct')
  await bringUpAll(list())
  await clock.pass(29_000)
  expect(up()).toEqual(['up', 'up'])
  await clock.pass(2000)
  expect([up(), relays.map(isParked)]).toEqual([['parked', 'up'], [true, false]])

  clear.opens = false
  clear.socket.end()
  for (const socket of clear.sockets) socket.end()
  await clock.pass(100)
  expect(up()).toEqual(['up', 'down'])
  clear.opens = true
  await clock.pass(60_000)
  expect(up()).toEqual(['parked', 'up'])
})

test('a relay that carries a call is not put to rest', async () => {
  device.set('zelna_transport_mode', 'direct')
  await bringUpAll(list())
  const [relay] = relays
  _callHeld.add({ base: relay!.anonCh, relay: relay! })
  await clock.pass(40_000)
  expect([relay!.idCh.ready(), relay!.anonCh.ready()]).toEqual([false, true])
})

let hidden = false
/** An engine whose overlay relay rides the tunnel's address. */
const engine = (mode: NetTransport): ShellEngine => ({
  platform: 2, secureOnly: true, transport: () => mode,
  specs: () => [{ url: 'native://overlay', spec: '', key: overlay.key, dial: null, ygg: true }],
  plainWsBlocked: () => false, errorHint: () => 0, connectMs: () => 45_000, prepare: async () => {}, fetchText: async () => null,
  exposed: () => hidden, log() {},
  openSocket: (relay): RelaySocket => new HandSocket(relay.ygg ? overlay : clear),
})

test('in a shell the overlay comes first: others open after 15 s of its silence and close after 30 s of its answers', async () => {
  overlay.opens = false
  plugShell(engine('auto'))
  void bringUpAll(`${plain}?key=${clear.key}`)
  await clock.pass(14_900)
  expect([clear.sockets.length, up()]).toEqual([0, ['parked', 'down']])
  await clock.pass(300)
  expect(up()).toEqual(['up', 'down'])

  overlay.opens = true
  for (const socket of overlay.sockets) socket.open()
  await clock.pass(29_000)
  expect(up()).toEqual(['up', 'up'])
  await clock.pass(2000)
  expect(up()).toEqual(['parked', 'up'])

  // Silence counts from the unanswered request, not from the moment the socket gave up.
  overlay.answer = undefined
  overlay.greets = false
  const asked = clock.now
  relays[1]!.anonCh.rpc(new Uint8Array(9)).catch(() => {})
  while (up()[0] !== 'up') await clock.pass(100)
  expect(clock.now - asked).toBeLessThan(15_500)
})

test('a clock that is set back by hours keeps nobody waiting for a silent overlay', async () => {
  overlay.opens = false
  plugShell(engine('auto'))
  void bringUpAll(`${plain}?key=${clear.key}`)
  await clock.pass(5000)
  ends.push(plugWorld({ now: () => clock.now - 3 * 3_600_000 }))
  await clock.pass(35_000)
  expect(up()).toEqual(['up', 'down'])
})

test('the overlay-only mode lets no other relay in', async () => {
  plugShell(engine('ygg-only'))
  await bringUpAll(`${plain}?key=${clear.key}`)
  await clock.pass(60_000)
  expect([relays.map(({ url }) => url), clear.sockets]).toEqual([['native://overlay'], []])
})

test('while the proxy that hides this device is not in force only the overlay is called, and the others at once after the decision', async () => {
  hidden = true
  plugShell(engine('auto'))
  overlay.opens = false
  void bringUpAll(`${plain}?key=${clear.key}`)
  await clock.pass(60_000)
  expect([clear.sockets.length, overlay.sockets.length > 0]).toEqual([0, true])
  hidden = false
  updateStatus()
  await clock.pass(100)
  expect(up()).toEqual(['up', 'down'])
})
