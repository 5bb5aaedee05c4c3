import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startRelay, type Relay } from '../../relay/index.ts'
import { device, memoryStore } from '../base/device.ts'
import { account_new, coreInit, liveObjects } from '../core/index.ts'
import { clearState, state } from '../state/state.ts'
import { HandClock, settle } from './harness.ts'
import { bringUpAll, plugNet, plugWorld, pollQueues, relays, startRelayProbe, type RelaySocket } from './index.ts'

vi.mock('../vault/index.ts', () => ({
  amSecondary: () => false, save() {}, saveAhead: async () => true, vaultDurable: async () => true, yieldWriterLock() {},
  keys: { deviceSecret: null },
}))

const NAMES = ['r1', 'r2', 'r3']
const url = (name: string) => `ws://${name}.localhost:9099`

let servers: Record<string, Relay>
const clock = new HandClock()
clock.rest = quiet
let dead: Set<string>
let open: Map<RelaySocket, string>
let status: string[]
const ends: (() => void)[] = []

beforeAll(async () => {
  await coreInit()
  const started = await Promise.all(NAMES.map(() => startRelay({ port: false, clock: () => clock.now })))
  servers = Object.fromEntries(NAMES.map((name, at) => [name, started[at]!]))
})
afterAll(() => Promise.all(Object.values(servers).map((server) => server.stop())))

beforeEach(() => {
  dead = new Set()
  open = new Map()
  status = []
  device.plug(memoryStore())
  clearState()
  state.account = account_new()
  ends.push(plugWorld({ ...clock.world, random: Math.random, webSocket: socketTo }))
  plugNet({ status: { setStatus: (online, text) => void (status.at(-1) !== text && status.push(text)), netSummary() {}, znsStatusClickable() {} } })
})
afterEach(async () => {
  await bringUpAll('')
  await settle()
  for (const end of ends.splice(0)) end()
  expect(liveObjects()).toEqual({})
  expect(open.size).toBe(0)
})

function socketTo(address: string): RelaySocket {
  const name = NAMES.find((known) => address.startsWith(url(known)))!
  const socket = servers[name]!.connect()
  open.set(socket, name)
  // The relay's end is not the test's business; this one line of the client is.
  let heard = socket.onclose
  Object.defineProperty(socket, 'onclose', {
    get: () => (event: never) => {
      open.delete(socket)
      heard?.(event)
    },
    set: (listener) => void (heard = listener),
  })
  if (dead.has(name)) queueMicrotask(() => socket.close())
  return socket
}

function kill(name: string): void {
  dead.add(name)
  for (const [socket, relay] of open) if (relay === name) socket.close()
}

/** Relays answer from a disk, so real moments pass while the clock stands. */
async function quiet(): Promise<void> {
  const busy = () => relays.some(({ idCh, anonCh }) => idCh.pending.size + anonCh.pending.size > 0)
  do await settle()
  while (busy())
}

const list = () => NAMES.map((name) => `${url(name)}?key=${servers[name]!.line.split('key=')[1]}`).join('\n')

test('with two of three relays dead the client is usable at once, and it settles by itself as they come and go', async () => {
  dead = new Set(['r2', 'r3'])
  void bringUpAll(list())
  await clock.pass(100)
  expect([status[0], status.at(-1)]).toEqual(['подключение…', 'в сети · 1/3 серверов'])

  dead.delete('r2')
  await clock.pass(20_500)
  expect(status.at(-1)).toBe('в сети · 2/3 серверов')
  kill('r1')
  await clock.pass(100)
  expect(status.at(-1)).toBe('в сети · 1/3 серверов')
  kill('r2')
  await clock.pass(100)
  expect(status.at(-1)).toBe('нет связи')
  dead.clear()
  await clock.pass(20_500)
  expect(status.at(-1)).toBe('в сети · 3/3 серверов')
})

test('every relay gets the own prekeys and queues, and a changed key takes effect on live channels', async () => {
  await bringUpAll(list())
  await clock.pass(1000)
  expect(relays.map(({ bchk, anonCh }) => [bchk, anonCh.ackGen === anonCh.gen])).toEqual(Array(3).fill(['ok', true]))

  const wrong = list().replace(/key=./, (found) => 'key=' + (found.endsWith('0') ? '1' : '0'))
  void bringUpAll(wrong)
  await clock.pass(1000)
  expect(relays.map((relay) => relay.idCh.ready())).toEqual([false, true, true])
  void bringUpAll(list())
  await clock.pass(1000)
  expect(relays.map((relay) => relay.idCh.ready() && relay.anonCh.ready())).toEqual([true, true, true])
})
