/*
 * Checks how two sides reach the same choice of relay from the lists they exchange, without
 * further talk. A fake network table stands in for the real one, and the tests for a side's own
 * list fill it row by row. The others build lists by hand from one-letter ids and compare order,
 * bridge and mode.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { gConcat, hex, unhex } from '../../base/bytes.ts'
import { callBridgePlan, callIdList, callLadderIds, callMix, callRdvMode, localRelayIds } from './relays.ts'

interface Row {
  url: string
  key: string
  up?: boolean
  parked?: boolean
  anonCh: { ready(): boolean }
}
/**
 * Hoisted because the mock below is moved above the imports and needs it there. The mock hands out
 * this very array, so tests must change it in place.
 */
const net = vi.hoisted(() => ({ relays: [] as Row[], fleet: new Set<string>() }))
vi.mock('../../net/index.ts', () => ({
  relays: net.relays,
  fleetRelayKeys: () => net.fleet,
  isParked: ({ parked }: Row) => !!parked,
  isYggGroupRelay: () => false,
  netTransport: () => 'clearnet',
  transportMode: () => 'clearnet',
  relayPingMs: () => Infinity,
}))

const id = (letter: string): string => letter.repeat(16)
const SEPARATOR = id('0')
const BRIDGES = `${'0'.repeat(15)}1`
const set = (...ids: string[]): Uint8Array => gConcat(...ids.map((one) => unhex(one.length > 1 ? one : id(one))))
/**
 * Letters must be hex digits, or `callRelayOk` refuses the key.
 */
const row = (letter: string, more: Partial<Row> = {}): Row =>
  ({ url: `wss://${letter}`, key: letter.repeat(64), anonCh: { ready: () => more.up ?? true }, ...more })

beforeEach(() => {
  net.relays.length = 0
  net.fleet.clear()
})

test('an offer names what is connected, then what this device would open for a call, and nothing that it must not open', () => {
  net.relays.push(row('c'), row('d', { up: false }), row('a'), row('e', { up: false }), row('f', { up: false, parked: true }), row('b'))
  for (const known of ['d', 'f']) net.fleet.add(known.repeat(64))
  expect(callIdList(localRelayIds())).toEqual([id('a'), id('b'), id('c'), SEPARATOR, BRIDGES, id('d')])
  // An unconnected relay outside the fleet leaves nothing to name, so even the two marks are
  // dropped.
  net.relays.splice(0, 9, row('e', { up: false }))
  expect(localRelayIds()).toHaveLength(0)
})

test('relays that both are connected to come first, and else the order that both compute', () => {
  const core = set(SEPARATOR, 'd', 'a', BRIDGES, 'c', 'b')
  const own = set('a', 'b', 'c', SEPARATOR, BRIDGES, 'd')
  // Only b and c stand before the separator in both lists; they lead in the core's order, c then
  // b.
  expect(callLadderIds(core, own, set('b', 'c', SEPARATOR, BRIDGES, 'a', 'd'))).toEqual(['c', 'b', 'd', 'a'].map(id))
  // Without a separator in the peer's list, the core's order stands unchanged.
  expect(callLadderIds(core, own, set('a', 'b', 'c', 'd'))).toEqual(['d', 'a', 'c', 'b'].map(id))
})

test('both sides plan the same bridge, each from its own end, and none where they meet without', () => {
  const cid = Uint8Array.from({ length: 16 }, (_, at) => at)
  expect(callMix(cid, 'a000000000000001')).toBe(0x9aa472c2)
  const [own, peer] = [set('a', 'b', SEPARATOR, BRIDGES, 'c'), set('c', 'd', SEPARATOR, BRIDGES, 'b')]
  // Of a and b the peer names only b, and of c and d this side names only c, so the hash has
  // nothing to decide.
  expect(callBridgePlan(cid, own, peer)).toEqual({ home: id('b'), peer: id('c') })
  expect(callBridgePlan(cid, peer, own)).toEqual({ home: id('c'), peer: id('b') })
  // In turn: a shared live relay, no bridge mark, no separator, nothing live.
  for (const other of [set('a', SEPARATOR, BRIDGES), set('d', SEPARATOR), set('d'), set(SEPARATOR, BRIDGES, 'd')]) {
    expect(callBridgePlan(cid, own, other), hex(other)).toBeNull()
  }
})

// An unreadable list (null) is not an empty one: it gives no mode instead of `legacy`.
test.each([[1, 3, 3, 'ladder'], [0, 0, 3, 'legacy'], [0, 3, 0, 'legacy'], [0, 3, 3, null], [0, null, 3, null]] as const)(
  'with %s relays in common, %s of theirs and %s of mine: %s', (shared, theirs, mine, mode) => expect(callRdvMode(shared, theirs, mine)).toBe(mode))
