/** Who may hold a socket: the pool's groups, the rank of each relay, and the plan that follows from both. */
import { device } from '../base/device.ts'
import { state } from '../state/state.ts'
import { req_prekey_count } from '../core/index.ts'
import { CAPABILITY } from '../wire/index.ts'
import { RPC_TIMEOUT } from './channel.ts'
import { catalogueGroup, isDirRelay } from './directory.ts'
import { forgetHistory, noteRelayPing, pingOf, saveRelayPings, wasGood } from './history.ts'
import { ownRelays, relayOffers, relays, relayUp } from './relays.ts'
import { ACTIVE_RELAY_CAP, RELAY_FAST_MIN, relaySelect, type RelayRankRow } from './select.ts'
import { isYggGroupRelay } from './transport.ts'
import type { RelayEntry } from './types.ts'
import { elapsed, world } from './world.ts'

const PENALTY_GAP_MS = 300_000
const NEED_MS = 900_000
const NEED_MAX = 8

interface Marks {
  capOn: boolean
  /** Relays past the latency cutoff, by group. */
  slowClear: Set<string>
  slowYgg: Set<string>
  /** Until when the name service needs a relay, by its key. */
  need: Map<string, number>
}

let marks: Marks | null = null

/** The switch is read once, at the first question. */
function marked(): Marks {
  return marks ??= { capOn: device.isOn('zelna_conncap'), slowClear: new Set(), slowYgg: new Set(), need: new Map() }
}

/** For tests: a page that has just been loaded. */
export function forgetRanking(): void {
  marks = null
  forgetHistory()
}

// ── Groups ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** Without it every relay stays open, and nothing is measured or charged. */
export const capOn = (): boolean => marked().capOn

export function clearNetRelays(): RelayEntry[] {
  return ownRelays().filter((relay) => !isYggGroupRelay(relay))
}
const yggRelays = (): RelayEntry[] => ownRelays().filter(isYggGroupRelay)

export function yggReadyCount(): number {
  return relays.filter((relay) => isYggGroupRelay(relay) && relayUp(relay)).length
}
/** The overlay's sockets count against the same limit. */
export function clearNetCap(): number {
  return Math.max(0, ACTIVE_RELAY_CAP - yggReadyCount())
}

/** A group so small that every relay of it stays open anyway is never measured. */
export function relayRanked(relay: RelayEntry): boolean {
  if (isDirRelay(relay)) return false
  return isYggGroupRelay(relay)
    ? yggRelays().length > RELAY_FAST_MIN
    : clearNetRelays().length > Math.min(RELAY_FAST_MIN, clearNetCap())
}

// ── The plan ─────────────────────────────────────────────────────────────────────────────────────────────────────

export interface RelayPlan {
  /** Addresses that may hold sockets. */
  active: Set<string>
  /** Taken out for being slow. */
  cut: Set<string>
}

export function relayPlan(): RelayPlan {
  const { slowClear, slowYgg } = marked()
  const clear = relaySelect(clearNetRelays().map(relayRow), clearNetCap(), relayRttRelative(), slowClear)
  const ygg = relaySelect(yggRelays().map(relayRow), Infinity, true, slowYgg)
  // Borrowed relays are in the pool only while no own relay works: they never take one's place.
  const borrowed = relays.filter(isDirRelay).map((relay) => relay.url)
  return {
    active: new Set([...clear.active, ...ygg.active, ...borrowed]),
    cut: new Set([...clear.cut, ...ygg.cut]),
  }
}

export function relayRow(relay: RelayEntry): RelayRankRow {
  const ping = pingOf(relay)
  return {
    url: relay.url,
    est: ping?.ms ?? Infinity,
    n: ping?.s.length ?? 0,
    good: wasGood(relay),
    up: relayUp(relay),
    caps: Number(relayOffers(relay, CAPABILITY.names)) + 2 * Number(relayOffers(relay, CAPABILITY.names2)),
    op: relayOpOf(relay),
    need: (marked().need.get(relay.key) ?? 0) > world.now(),
  }
}

/** Relays on one /24 count as one operator's, like those the catalogue puts into one group. */
function relayOpOf(relay: Pick<RelayEntry, 'url' | 'key'>): string {
  const listed = catalogueGroup(relay.key)
  if (listed) return listed
  const host = relay.url.replace(/^[a-z]+:\/\//i, '').replace(/[/?#].*$/, '').replace(/:\d+$/, '').toLowerCase()
  const ipv4 = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.\d{1,3}$/.exec(host)
  if (!ipv4) return host
  return '04' + ipv4.slice(1).map((part) => Number(part).toString(16).padStart(2, '0')).join('') + '00000000'
}

/** On a mobile line every relay is slow: the best one is the measure there. */
function relayRttRelative(): boolean {
  const { type, effectiveType } = world.connection()
  if (type) return type === 'cellular'
  return /^(?:slow-2g|2g|3g)$/.test(effectiveType) || /iPhone|iPad|iPod|Android/i.test(world.userAgent())
}

/** The name service needs this relay: it is spared the latency cutoff for a while. */
export function noteRelayNeed(key: string): void {
  if (!ownRelays().some((relay) => relay.key === key.toLowerCase())) return
  const { need } = marked()
  need.delete(key.toLowerCase())
  need.set(key.toLowerCase(), world.now() + NEED_MS)
  if (need.size > NEED_MAX) need.delete(need.keys().next().value!)
}

// ── Measurements ─────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * One round trip in whole ms, or null. On the identity channel only: the request names the account, and an anonymous
 * channel must never carry that.
 */
export async function measureRelayPing(relay: RelayEntry): Promise<number | null> {
  if (!relay.idCh.ready() || !state.account) return null
  try {
    const start = world.monotonic()
    await relay.idCh.rpc(req_prekey_count(state.account))
    return Math.round(world.monotonic() - start)
  } catch {
    return null
  }
}

/** Charges a stall as one slow measurement, unless the whole network stood still. */
export function relayPenalty(relay: RelayEntry | undefined, sentAt?: number): void {
  if (!relay || !capOn() || !relays.includes(relay) || !relayRanked(relay)) return
  const heardSince = (other: RelayEntry) => other !== relay
    && [other.idCh, other.anonCh].some((channel) => channel.ready() && channel.rxAt > sentAt!)
  if (sentAt !== undefined && !relays.some(heardSince)) return
  if (relay.penAt !== undefined && elapsed(relay.penAt) < PENALTY_GAP_MS) return
  relay.penAt = world.now()
  noteRelayPing(relay.url, RPC_TIMEOUT)
  saveRelayPings()
}
