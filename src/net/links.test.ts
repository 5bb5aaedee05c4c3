import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { account_new, coreInit, randomBytes, x25519Public } from '../core/index.ts'
import { clearState, state } from '../state/state.ts'
import { HandClock, HandSocket, plugRelays, RelayInHand } from './harness.fixture.ts'
import { bringUpAll, netDebugSet, netSample, nmSt, relays } from './index.ts'
import { forgetRanking } from './ranking.ts'

let clock: HandClock
let servers: RelayInHand[]
let end: () => void
const url = (at: number) => `wss://10.0.${at}.1`

beforeAll(() => coreInit())
beforeEach(async () => {
  device.plug(memoryStore())
  forgetRanking()
  clearState()
  state.account = account_new()
  clock = new HandClock()
  servers = [0, 1].map(() => {
    const secret = randomBytes(32)
    const server = new RelayInHand({ secret, publicKey: x25519Public(secret) })
    server.answer = () => new Uint8Array(1)
    return server
  })
  end = plugRelays(clock, Object.fromEntries(servers.map((server, at) => [url(at), () => new HandSocket(server)])))
  await bringUpAll(servers.map((server, at) => `${url(at)}?key=${server.key}`).join('\n'))
  await clock.pass(1000)
})
afterEach(async () => {
  netDebugSet(false)
  await bringUpAll('')
  end()
})

const heard = () => servers.reduce((sum, { heard }) => sum + heard.length, 0)
const link = (at: number) => nmSt(relays[at]!)

test('with the diagnosis off no relay is asked and nothing is kept, also not when somebody looks', async () => {
  const before = heard()
  await netSample()
  link(0).oks = 5
  expect([heard() - before, link(0).oks]).toEqual([0, 0])
})

test('a relay that stands still holds up no other, and its return counts as one reconnect', async () => {
  netDebugSet(true)
  await netSample()
  expect([link(0), link(1)]).toMatchObject([{ oks: 1, reconnects: 0 }, { oks: 1, reconnects: 0 }])

  servers[0]!.answer = () => undefined
  for (let tick = 0; tick < 3; tick++) {
    void netSample()
    await clock.pass(2000)
  }
  expect([link(0).pings.length, link(1).pings.length]).toEqual([1, 4])
  await clock.pass(12_000)
  expect(link(0)).toMatchObject({ oks: 1, fails: 1, pings: [expect.any(Number), null] })

  servers[0]!.greets = false
  for (const socket of servers[0]!.sockets) socket.end()
  await clock.pass(100)
  await netSample()
  expect(link(0), 'a gap is no failure').toMatchObject({ fails: 1, wasReady: false })
  servers[0]!.greets = true
  servers[0]!.answer = () => new Uint8Array(1)
  await clock.pass(60_000)
  await netSample()
  expect(link(0)).toMatchObject({ oks: 2, reconnects: 1 })

  netDebugSet(false)
  netDebugSet(true)
  expect(link(0).pings, 'switched off, the history is gone').toEqual([])
})
