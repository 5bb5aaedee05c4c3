import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RelayChannel } from '../../net/index.ts'
import { plugCalls } from '../ports.ts'
import { setActiveCall, type CallRecord } from '../record.ts'
import { callLeave, callStart, callStop } from './supervisor.ts'

const net = vi.hoisted(() => ({ relays: [] as { url: string; key: string; anonCh: unknown }[] }))
vi.mock('../../net/index.ts', async (real) => ({
  ...await real<object>(), relays: net.relays, _callHeld: new Set(), makeChannel: vi.fn(), updateStatus: vi.fn(), isParked: () => false, isYggGroupRelay: () => false,
  netTransport: () => 'clearnet', transportMode: () => 'clearnet', relayPingMs: () => Infinity, fleetRelayKeys: () => new Set(),
}))
vi.mock('../../core/index.ts', async (real) => ({
  ...await real<object>(),
  call_conduit: () => new Uint8Array(60),
  resp_is_ok: () => true,
  // As a relay tells it: the other side is there, or has left.
  resp_conduit: ([is]: Uint8Array) => ({ kind: 9, peer_present: is === 1, seq: 0, free() {} }),
}))
const [THERE, GONE] = [1, 0].map((is) => Uint8Array.of(is)) as [Uint8Array, Uint8Array]

const id = 'a'.repeat(16)
function talking() {
  const channel = { gen: 1, ready: () => true, rpc: async () => new Uint8Array(), onConduit: null } as unknown as RelayChannel
  net.relays.splice(0, 9, { url: 'wss://a', key: id.repeat(4), anonCh: channel })
  const call = { key: 'ab', handle: 1, dir: 'out', state: 'connecting', done: false, peerPresent: false, recovering: false, _rx: 0, end: vi.fn() } as unknown as CallRecord
  setActiveCall(call)
  callStart(call, { _ladIds: [id], _bridge: null, _rdv: 'ladder' }, true, { heard() {}, tick() {} })
  channel.onConduit!(THERE)
  return { call, channel }
}

const tones: (string | null)[] = []
beforeEach(() => {
  vi.useFakeTimers()
  tones.length = 0
  plugCalls({ ring: (kind) => void tones.push(kind) })
})
afterEach(() => void vi.useRealTimers())

test('whoever hung up hears no tone of a lost line, though the other side leaves while the goodbye is on its way', () => {
  const { call, channel } = talking()
  expect(call.state).toBe('active')
  call.done = true
  callStop(call)
  channel.onConduit!(GONE)
  callLeave(call)
  expect(tones).toEqual([null])
})
