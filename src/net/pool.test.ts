import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startRelay, type Relay } from '../../relay/index.ts'
import { hex } from '../base/bytes.ts'
import { device, memoryStore } from '../base/device.ts'
import {
  account_bundle, account_new, account_sign, card_decode, coreInit, liveObjects, queue_card, randomBytes, req_cover_deposit,
  req_publish, send_initiate_queue, x25519Public,
} from '../core/index.ts'
import { clearState, state } from '../state/state.ts'
import { decodeBundle, encodeResponse } from '../wire/index.ts'
import { HandClock, HandSocket, RelayInHand, settle } from './harness.fixture.ts'
import {
  bringUpAll, COVER_PAD_TOP, depositAll, fetchBundleAny, maybeTopUp, networkBack, networkGone, plugNet, plugWorld, pollQueues, relays, slotLoop,
  startRelayProbe, type RelaySocket,
} from './index.ts'
import { ports } from './ports.ts'
import { forgetRanking } from './ranking.ts'

vi.mock('../vault/index.ts', async (real) => ({
  ...(await real<object>()),
  amSecondary: () => false, save() {}, saveAhead: async () => true, vaultDurable: async () => true, vaultInFlight: () => false, yieldWriterLock() {},
  keys: { deviceSecret: null },
}))

const NAMES = ['r1', 'r2', 'r3']
const url = (name: string) => `ws://${name}.localhost:9099`

let servers: Record<string, Relay>
const clock = new HandClock()
clock.rest = quiet
let dead: Set<string>
let open: Map<RelaySocket, string>
let lost: WeakSet<RelaySocket>
let wire: string[]
let hostile: (() => RelaySocket) | undefined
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
  lost = new WeakSet()
  wire = []
  hostile = undefined
  status = []
  device.plug(memoryStore())
  forgetRanking()
  clearState()
  state.account = account_new()
  ends.push(plugWorld({ ...clock.world, random: Math.random, webSocket: socketTo }))
  plugNet({ status: { setStatus: (online, text) => void (status.at(-1) !== text && status.push(text)), netSummary() {}, znsStatusClickable() {} } })
})
afterEach(async () => {
  await bringUpAll('')
  for (const end of ends.splice(0).reverse()) end()
  await clock.pass(2000)
  expect([liveObjects(), open.size, clock.armed]).toEqual([{}, 0, 0])
})

/** The client's sockets, watched. A lost one swallows what is sent and tells nobody that it died. */
function socketTo(address: string): RelaySocket {
  const name = NAMES.find((known) => address.startsWith(url(known)))!
  if (name === 'r1' && hostile) return hostile()
  const socket = servers[name]!.connect()
  open.set(socket, name)
  const { send, close } = socket
  socket.send = (message) => {
    if (lost.has(socket)) return
    wire.push(`→ ${(message as Uint8Array).length}`)
    send.call(socket, message)
  }
  let hear: RelaySocket['onmessage'] = null
  Object.defineProperty(socket, 'onmessage', {
    get: () => hear && ((event: { data: ArrayBuffer }) => {
      wire.push(`← ${event.data.byteLength}`)
      hear?.(event)
    }),
    set: (listener) => void (hear = listener),
  })
  socket.close = () => {
    open.delete(socket)
    close.call(socket)
  }
  if (dead.has(name)) queueMicrotask(() => socket.close())
  return socket
}

function kill(name: string): void {
  dead.add(name)
  for (const [socket, relay] of open) if (relay === name) socket.close()
}

/** Relays answer from a disk, so real moments pass while the clock stands. */
async function quiet(): Promise<void> {
  const busy = () => relays.flatMap(({ idCh, anonCh }) => [idCh, anonCh])
    .some(({ pending, ws }) => pending.size > 0 && open.has(ws!) && !lost.has(ws!))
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

test('a device without a network says so at once, and with one again it waits for no back-off', async () => {
  await bringUpAll(list())
  await clock.pass(1000)
  for (const socket of open.keys()) lost.add(socket)
  dead = new Set(NAMES)
  networkGone()
  expect(status.at(-1)).toBe('нет связи')
  await clock.pass(60_000)
  dead.clear()
  networkBack()
  await clock.pass(100)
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

/** First contacts by strangers, on every relay. */
async function strangersWrite(count: number): Promise<void> {
  const card = card_decode(queue_card(state.account!, 0n, true))
  const { sign, queue_id, write_token } = card
  card.free()
  for (let i = 0; i < count; i++) {
    const first = send_initiate_queue(account_new(), sign, account_bundle(state.account!), queue_id, write_token, true, randomBytes(40 * i))
    for (const relay of relays) await relay.anonCh.rpc(first.request)
    first.free()
  }
}

test('ten minutes with mail waiting look like ten idle minutes', async () => {
  const spooled = vi.fn()
  plugNet({ messaging: { ...ports.messaging, spoolEnvelopes: spooled, queuePad: () => COVER_PAD_TOP } })
  await bringUpAll(list())
  await clock.pass(1000)
  const tenMinutes = async () => {
    wire = []
    for (let poll = 0; poll < 20; poll++) {
      await pollQueues()
      await clock.pass(30_000)
    }
    return [...wire].sort()
  }
  const idle = await tenMinutes()
  await strangersWrite(5)
  expect(await tenMinutes()).toEqual(idle)
  expect(idle).toHaveLength(2 * 60)
  expect(new Set(spooled.mock.calls.flatMap(([envelopes]) => envelopes.map(hex))).size).toBe(5)
})

test('a relay that lies, floods and stalls slows nobody down', async () => {
  const secret = randomBytes(32)
  const evil = new RelayInHand({ secret, publicKey: x25519Public(secret) })
  hostile = () => new HandSocket(evil)
  let turn = 0
  evil.answer = (_request, frame) => {
    const attack = turn++ % 6
    if (attack === 0) evil.socket.deliver(new Uint8Array(262_145))
    else if (attack === 1) evil.socket.say(0xffff, randomBytes(60_000))
    else if (attack === 2) for (let i = 0; i < 1000; i++) evil.socket.say(0, randomBytes(200))
    else if (attack === 3) evil.socket.reply(frame, randomBytes(500))
    // Somebody else's keys in place of those asked for; then silence.
    else if (attack === 4) return encodeResponse({ kind: 'Bundle', bundle: decodeBundle(account_bundle(account_new())) })
    return undefined
  }
  void bringUpAll(list().replace(/key=.*/, `key=${evil.key}`))
  ends.push(slotLoop())
  await clock.pass(1000)
  const [, ...honest] = relays
  const peer = account_new()
  for (const relay of honest) await relay.idCh.rpc(req_publish(peer))

  for (let minute = 0; minute < 6; minute++) {
    const work = Promise.all([fetchBundleAny(account_sign(peer)), depositAll('anonCh', req_cover_deposit()), pollQueues()])
    await clock.pass(60_000)
    const [{ bundle }, sent] = await work
    expect([hex(decodeBundle(bundle!).identity), sent]).toEqual([hex(account_sign(peer)), true])
  }
  expect(honest.map(({ idCh, anonCh, bchk }) => [idCh.gen, anonCh.gen, bchk])).toEqual(Array(2).fill([1, 1, 'ok']))
  expect(turn).toBeGreaterThan(12)
})

test('a day of sleep and wake-ups leaves no socket, timer or core object behind', async () => {
  await bringUpAll(list())
  ends.push(slotLoop(), startRelayProbe())
  const awake = async () => {
    for (let minute = 0; minute < 3; minute++) {
      await Promise.all([pollQueues(), ...relays.map(maybeTopUp), clock.pass(60_000)])
    }
    return { sockets: open.size, timers: clock.armed, objects: liveObjects().NoiseSession, status: status.at(-1) }
  }
  const evening = await awake()
  expect(evening).toMatchObject({ sockets: 6, objects: 6, status: 'в сети · 3/3 серверов' })
  for (let nap = 0; nap < 8; nap++) {
    // The machine sleeps: no timer runs, and every line dies without a word.
    for (const socket of open.keys()) lost.add(socket)
    clock.now += 3 * 3_600_000
    expect(await awake()).toEqual(evening)
  }
})
