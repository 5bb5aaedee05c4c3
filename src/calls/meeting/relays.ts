/**
 * Which relay a call meets at. Each side names in its offer or answer the relays it is connected to and those it is willing to
 * open; from both lists both compute the same order, and need not talk about it any further.
 */
import { gConcat, hex, unhex } from '../../base/bytes.ts'
import { MINUTE_MS, now } from '../../base/time.ts'
import { call_relay_ladder } from '../../core/index.ts'
import { fleetRelayKeys, isParked, isYggGroupRelay, netTransport, relayPingMs, relays, transportMode, type RelayEntry } from '../../net/index.ts'
import { faults } from '../ports.ts'
import type { Plan, RelayId } from './meeting.ts'

const ID_BYTES = 8
/** No key begins like these: they say something of the list instead. What follows the first is not connected now… */
const CALL_TIER_SEP: RelayId = '0000000000000000'
/** …and whoever names the second right behind it can be reached from one relay to another. */
const CALL_CAP_BRIDGE: RelayId = '0000000000000001'
const CALL_ADVERTISE_MAX = 16
/** A relay that said that it carries no calls is left alone for so long. */
const NO_CONDUIT_MS = 10 * MINUTE_MS

export const relayNormL = (url: string | undefined): string => (url ?? '').toLowerCase()
export const relayId8 = (relay: Pick<RelayEntry, 'key'>): RelayId => relay.key.slice(0, 2 * ID_BYTES).toLowerCase()
export const anonReady = (relay: RelayEntry | null | undefined): boolean => !!relay?.anonCh?.ready()

const _noConduit = new Map<string, number>()
export const noteNoConduit = (relay: RelayEntry): void => void _noConduit.set(relayNormL(relay.url), now())

export function callRelayOk(relay: RelayEntry | null | undefined): relay is RelayEntry {
  if (!relay?.anonCh || !/^[0-9a-f]{64}$/.test(relay.key)) return false
  if (now() - (_noConduit.get(relayNormL(relay.url)) ?? -Infinity) < NO_CONDUIT_MS) return false
  return isYggGroupRelay(relay) || netTransport() !== 'ygg-only'
}

/** One entry for each relay, the handiest first: it may be listed twice, over two networks. */
export function callRowsById(): Map<RelayId, RelayEntry> {
  const overlayFirst = transportMode() === 'ygg'
  const burden = (relay: RelayEntry): number[] => [
    Number(!anonReady(relay)), Number(isParked(relay)), Number(overlayFirst && !isYggGroupRelay(relay)), relayPingMs(relay.url),
  ]
  const rows = relays.filter(callRelayOk).map((relay) => ({ relay, is: burden(relay) }))
  rows.sort((a, b) => {
    const at = a.is.findIndex((one, i) => one !== b.is[i])
    return at < 0 ? 0 : a.is[at]! < b.is[at]! ? -1 : 1
  })
  const found = new Map<RelayId, RelayEntry>()
  for (const { relay } of rows) if (!found.has(relayId8(relay))) found.set(relayId8(relay), relay)
  return found
}

/**
 * What this side names. A relay that the person added by hand is named only while it is connected, and one that the transport
 * policy holds closed never is: a contact cannot make this device open it.
 */
export function localRelayIds(): Uint8Array {
  const fleet = fleetRelayKeys()
  const live: RelayId[] = []
  const willing: RelayId[] = []
  for (const [id, relay] of callRowsById()) {
    if (live.length + willing.length >= CALL_ADVERTISE_MAX) break
    if (anonReady(relay)) live.push(id)
    else if (fleet.has(relay.key) && !isParked(relay)) willing.push(id)
  }
  if (faults.namesNone || (!live.length && !willing.length)) return new Uint8Array()
  const marks = faults.lacksBridge ? [CALL_TIER_SEP] : [CALL_TIER_SEP, CALL_CAP_BRIDGE]
  return gConcat(...[...live.sort(), ...marks, ...willing.sort()].map(unhex))
}

export function callIdList(flat: Uint8Array | undefined): RelayId[] {
  const ids: RelayId[] = []
  for (let at = 0; flat && at + ID_BYTES <= flat.length; at += ID_BYTES) ids.push(hex(flat.subarray(at, at + ID_BYTES)))
  return ids
}

/** The core's order, only that relays which both are connected to come first. */
export function callLadderIds(flat: Uint8Array, own: Uint8Array, peer: Uint8Array | undefined): RelayId[] {
  const ids = callIdList(flat).filter((id) => id !== CALL_TIER_SEP && id !== CALL_CAP_BRIDGE)
  const sides = [callIdList(own), callIdList(peer)]
  if (!sides.every((side) => side.includes(CALL_TIER_SEP))) return ids
  const isLive = (id: RelayId): boolean => sides.every((side) => side.includes(id) && side.indexOf(id) < side.indexOf(CALL_TIER_SEP))
  return [...ids.filter(isLive), ...ids.filter((id) => !isLive(id))]
}

/** FNV-1a: spreads the calls over the relays, the same way on both sides. */
export function callMix(cid: Uint8Array, id: RelayId): number {
  let x = 0x811c9dc5
  for (const byte of gConcat(cid, unhex(id))) x = Math.imul(x ^ byte, 0x01000193) >>> 0
  return x
}

export function callBridgePlan(cid: Uint8Array | undefined, own: Uint8Array, peer: Uint8Array | undefined): Plan['_bridge'] {
  const [mine, theirs] = [own, peer].map((set) => {
    const ids = callIdList(set)
    const end = ids.indexOf(CALL_TIER_SEP)
    return { ids, live: ids.slice(0, Math.max(0, end)), bridges: end >= 0 && ids[end + 1] === CALL_CAP_BRIDGE }
  }) as [Side, Side]
  if (!cid || !mine.bridges || !theirs.bridges || !mine.live.length || !theirs.live.length) return null
  if (mine.live.some((id) => theirs.live.includes(id))) return null
  // A relay that the other side names too is linked to theirs most likely.
  const pick = (side: Side, other: Side): RelayId => {
    const known = side.live.filter((id) => other.ids.includes(id))
    return (known.length ? known : side.live).reduce((best, id) => (callMix(cid, id) < callMix(cid, best) ? id : best))
  }
  return { home: pick(mine, theirs), peer: pick(theirs, mine) }
}
interface Side {
  ids: RelayId[]
  live: RelayId[]
  bridges: boolean
}

/** `peerLen`: null for a list that could not be read. */
export function callRdvMode(ladLen: number, peerLen: number | null, ownLen: number): Plan['_rdv'] | null {
  if (ladLen > 0) return 'ladder'
  return peerLen === 0 || ownLen === 0 ? 'legacy' : null
}

/** Nothing, when both named relays and have none in common. */
export function callRendezvous(handle: number, own: Uint8Array, peerSet: Uint8Array | undefined, cid: Uint8Array): Plan | undefined {
  let ladder: Uint8Array
  try {
    ladder = call_relay_ladder(handle)
  } catch {
    return { _ladIds: [], _bridge: null, _rdv: 'legacy' }
  }
  const _ladIds = callLadderIds(ladder, own, peerSet)
  const _bridge = peerSet ? callBridgePlan(cid, own, peerSet) : null
  const _rdv = callRdvMode(_ladIds.length + (_bridge ? 1 : 0), peerSet?.length ?? null, own.length)
  return _rdv ? { _ladIds, _bridge, _rdv } : undefined
}
