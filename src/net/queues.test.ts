import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { account_new, coreInit, randomBytes } from '../core/index.ts'
import { clearRun, run } from '../state/run.ts'
import { clearState, state } from '../state/state.ts'
import { decodeRequest, encodeResponse, type Request } from '../wire/index.ts'
import { HandClock, settle } from './harness.fixture.ts'
import { plugNet, plugWorld, pollQueues, pushSecret, registerQueues, type RelayEntry } from './index.ts'
import { ports } from './ports.ts'
import { qregArm } from './queues.ts'
import { replacePool } from './relays.ts'
import { SPOOL_MAX } from './tuning.ts'

const vault = vi.hoisted(() => ({ keys: { deviceSecret: null as Uint8Array | null }, yieldWriterLock: vi.fn() }))
vi.mock('../vault/index.ts', async (real) => ({ ...(await real<object>()), ...vault }))

const clock = new HandClock()
let asked: Request[]
let relay: RelayEntry

beforeAll(() => coreInit())
beforeEach(() => {
  device.plug(memoryStore())
  clearState()
  clearRun()
  state.account = account_new()
  vault.keys.deviceSecret = randomBytes(32)
  asked = []
  const anonCh = {
    gen: 1, ready: () => true,
    rpc: async (request: Uint8Array) => {
      asked.push(decodeRequest(request))
      return encodeResponse({ kind: 'Ok' })
    },
  }
  relay = { url: 'wss://relay.test', key: 'ab'.repeat(32), anonCh, verTriedGen: 1 } as unknown as RelayEntry
  replacePool([relay])
  plugNet({ messaging: { ...ports.messaging, drainSpool: async () => {} } })
})

const kinds = () => asked.map(({ kind }) => kind)

test('queues that anybody can find ask strangers for work', async () => {
  state.invites = [{ label: 7, pow: true }, { label: 9 }]
  await registerQueues(relay)
  expect(asked.map((request) => request.kind === 'RegisterQueue' && request.requireWork)).toEqual([true, true, false])
})

test('wake tags go out only where notices are on, from one secret that lies sealed', async () => {
  const unplug = plugWorld({ config: () => 'set' })
  await registerQueues(relay)
  device.set('zelna_notify', '1')
  await registerQueues(relay)
  unplug()
  expect(kinds()).toEqual(['RegisterQueue', 'RegisterQueue', 'RegisterWake'])
  const secret = pushSecret()!
  expect([pushSecret(), device.get('zelna_push_secret')!.length > 64]).toEqual([secret, true])
  vault.keys.deviceSecret = randomBytes(32)
  expect(pushSecret()).not.toEqual(secret)
})

test('each queue is registered again every three to nine hours, until it is given up', async () => {
  const unplug = plugWorld(clock.world)
  state.invites = [{ label: 7 }]
  qregArm(relay)
  qregArm(relay)
  await clock.pass(3 * 3_600_000)
  expect([kinds(), clock.armed]).toEqual([['RegisterQueue', 'RegisterQueue'], 2])
  state.invites = []
  await clock.pass(3 * 3_600_000)
  expect([asked.length, clock.armed]).toEqual([3, 1])
  replacePool([])
  await clock.pass(9 * 3_600_000)
  expect([asked.length, clock.armed]).toEqual([3, 0])
  unplug()
})

test.each<[string, () => void]>([
  ['an account that moved', () => void (state.migrated = true)],
  ['a save that failed', () => void (run.saveWedged = true)],
  ['a last record already written', () => void (run._fetchFrozen = true)],
  ['another tab taking over', () => void (run._yieldPending = true)],
  ['a spool that stays full', () => void (state.spool.length = SPOOL_MAX)],
  ['a relay that has not told its version', () => void (relay.verTriedGen = 0)],
])('nothing is fetched that could be lost: %s', async (_case, become) => {
  become()
  await pollQueues()
  expect(kinds()).not.toContain('FetchQueue')
})

test('a queue that somebody fills is emptied at once, and one text more or less changes nothing in how often it is asked', async () => {
  let waiting = 0
  let most = 0
  relay.anonCh.rpc = async (request: Uint8Array) => {
    asked.push(decodeRequest(request))
    const envelopes = Array.from({ length: Math.min(4, waiting) }, () => randomBytes(400))
    waiting -= envelopes.length
    return encodeResponse({ kind: 'Envelopes', envelopes, deferred: new Uint8Array(waiting ? 1 : 0), held: new Uint8Array(0) })
  }
  const spooled = () => state.spool.length
  plugNet({ messaging: {
    ...ports.messaging,
    spoolEnvelopes: (envelopes) => void (state.spool.length = most = spooled() + envelopes.length),
    drainSpool: async () => void (state.spool.length = 0),
  } })
  for (const [texts, looks, isFlood] of [[0, 1, false], [1, 1, false], [3, 1, false], [12, 3, false], [1024, 256, true]] as const) {
    asked = []
    waiting = texts
    expect([await pollQueues(), asked.length, waiting]).toEqual([isFlood, looks, 0])
  }
  expect(most).toBeLessThan(SPOOL_MAX)
  waiting = 1e6
  expect(await pollQueues()).toBe(true)
})

test('a slow relay that always claims to have more does not keep the others from being asked', async () => {
  let time = 0
  const clockOnTheWall = vi.spyOn(performance, 'now').mockImplementation(() => time)
  relay.anonCh.rpc = async (request: Uint8Array) => {
    asked.push(decodeRequest(request))
    time += 10_000
    return encodeResponse({ kind: 'Envelopes', envelopes: [randomBytes(400)], deferred: new Uint8Array(1), held: new Uint8Array(0) })
  }
  await pollQueues()
  clockOnTheWall.mockRestore()
  expect([asked.length, run.pollingQueues]).toEqual([2, false])
})

test('what honest relays bring is opened before one that always claims to have more is asked again', async () => {
  state.invites = [{ label: 7 }]
  const order: string[] = []
  const answering = (url: string, hasMore: boolean) => ({
    ...relay, url, anonCh: {
      ...relay.anonCh, rpc: async () => {
        order.push(url)
        return encodeResponse({ kind: 'Envelopes', envelopes: [randomBytes(400)], deferred: new Uint8Array(hasMore ? 1 : 0), held: new Uint8Array(0) })
      },
    },
  }) as unknown as RelayEntry
  replacePool([answering('liar', true), answering('honest', false)])
  plugNet({ messaging: { ...ports.messaging, drainSpool: async () => void order.push('opened') } })
  expect(await pollQueues()).toBe(true)
  expect(order.slice(0, 6)).toEqual(['liar', 'honest', 'liar', 'honest', 'opened', 'liar'])
})

test('a second poll waits for nobody, and the writer role passes on when the first has ended', async () => {
  state.invites = [{ label: 7 }]
  const first = pollQueues()
  await pollQueues()
  run._yieldPending = true
  await first
  await settle()
  expect([kinds(), vault.yieldWriterLock.mock.calls.length]).toEqual([['FetchQueue'], 1])
})
