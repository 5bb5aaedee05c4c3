/*
 * Checks that only a few of many relays hold sockets, and that the choice changes when relays die
 * or prove slow. Ten relays in memory answer through hand-made sockets, and time moves only when a
 * test moves the clock, so minutes of probing pass at once. Each test starts with an empty store,
 * a new account and no ranking.
 */
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { account_new, coreInit, randomBytes, x25519Public } from '../core/index.ts'
import { clearState, state } from '../state/state.ts'
import { HandClock, HandSocket, plugRelays, RelayInHand } from './harness.fixture.ts'
import { bringUpAll, installNetHooks, poolCounts, relayPingMs, relays, relayUp, startRelayProbe } from './index.ts'
import { forgetRanking } from './ranking.ts'

let clock: HandClock
let servers: RelayInHand[]
const ends: (() => void)[] = []
const url = (at: number) => `wss://10.0.${at}.1`

beforeAll(() => coreInit())
beforeEach(() => {
  device.plug(memoryStore())
  forgetRanking()
  clearState()
  state.account = account_new()
  clock = new HandClock()
  servers = Array.from({ length: 10 }, () => {
    const secret = randomBytes(32)
    const server = new RelayInHand({ secret, publicKey: x25519Public(secret) })
    server.answer = () => new Uint8Array(1)
    return server
  })
  ends.push(plugRelays(clock, Object.fromEntries(servers.map((server, at) => [url(at), () => new HandSocket(server)]))))
})
// Relays are dropped while the plugged sockets and clock are still in place, then the setups are
// undone, last one first. The 20 s let leftover timers run out; one still armed means that
// something keeps rearming.
afterEach(async () => {
  await bringUpAll('')
  for (const end of ends.splice(0).reverse()) end()
  await clock.pass(20_000)
  expect(clock.armed).toBe(0)
})

const list = () => servers.map((server, at) => `${url(at)}?key=${server.key}`).join('\n')
/**
 * Gives positions in `relays`, which the tests read as positions in `servers`; this holds while
 * the pool keeps the order of the list.
 */
const open = () => relays.flatMap((relay, at) => (relayUp(relay) ? [at] : []))

function die(...dead: number[]): void {
  for (const at of dead) {
    // Set before the sockets end, so that an immediate redial finds no greeting either.
    servers[at]!.greets = false
    for (const socket of servers[at]!.sockets) socket.end()
  }
}

test('of ten relays three hold sockets, and the others count as idle, not as down', async () => {
  await bringUpAll(list())
  await clock.pass(1000)
  expect([open(), poolCounts()]).toEqual([[0, 1, 2], { up: 3, total: 3 }])
  // An open relay has two sockets, one for each of its channels; a parked one was not even
  // dialled.
  expect(servers.map(({ sockets }) => sockets.length)).toEqual([2, 2, 2, 0, 0, 0, 0, 0, 0, 0])
  const page: { __zelnaConnCap?: () => object } = {}
  installNetHooks(page)
  expect(page.__zelnaConnCap!()).toMatchObject({ on: true, clearNetCap: 3, active: [url(0), url(1), url(2)], cut: [] })
})

test('when all three are gone the parked ones are tried within half a minute', async () => {
  await bringUpAll(list())
  await clock.pass(31_000)
  die(0, 1, 2)
  await clock.pass(30_000)
  expect([open().length, open().every((at) => at > 2)]).toEqual([3, true])
})

test('the probe finds the quickest, and the next start dials them at once', async () => {
  // Measured one after another, so a relay is as slow as the clock says while it answers.
  for (const [at, server] of servers.entries()) {
    server.answer = ([tag]) => {
      // Only this request costs time, and moving the clock during the answer is what makes the
      // measured ping 20 or 400.
      if (tag === 3) clock.now += at === 7 || at === 8 ? 20 : 400
      return new Uint8Array(1)
    }
  }
  await bringUpAll(list())
  ends.push(startRelayProbe())
  // The first probe starts at 45 s. A round may take 9 s to settle and ten pauses below 1.5 s, so
  // 630 s leave room for it beside the 600 s period.
  await clock.pass(45_000 + 2 * 630_000)
  expect([relayPingMs(url(7)), relayPingMs(url(1))]).toEqual([20, 400])
  expect(open()).toEqual(expect.arrayContaining([7, 8]))

  await bringUpAll('')
  forgetRanking()
  // Emptied so that the two sockets counted below come from the new start alone; no time passes
  // before they are counted.
  for (const server of servers) server.sockets.length = 0
  await bringUpAll(list())
  expect([servers[7]!.sockets.length, servers[8]!.sockets.length]).toEqual([2, 2])
})

test('switched off, every relay stays open', async () => {
  device.set('zelna_conncap', '0')
  await bringUpAll(list())
  expect(open()).toHaveLength(10)
})
