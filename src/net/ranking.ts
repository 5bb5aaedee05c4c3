/**
 * What is known of the relays' speed and reliability, kept over restarts: the round trips measured last, and who held a
 * session when this device was last in use. From it follows who may hold a socket.
 */
import { device } from '../base/device.ts'
import { state } from '../state/state.ts'
import { run } from '../state/run.ts'
import { req_prekey_count } from '../core/index.ts'
import { CAPABILITY } from '../wire/index.ts'
import { RPC_TIMEOUT } from './channel.ts'
import { catalogueGroup, isDirRelay } from './directory.ts'
import { relayOffers, relays, relayUp } from './relays.ts'
import { ACTIVE_RELAY_CAP, RELAY_FAST_MIN, relayMedian, relaySelect, type RelayRankRow } from './select.ts'
import { isYggGroupRelay } from './transport.ts'
import type { RelayEntry } from './types.ts'
import { world } from './world.ts'

const PINGS = 'zelna_relay_ping'
const GOOD = 'zelna_relay_good'
const STORE_MAX = 64
const SAMPLES = 3
const GOOD_FRESH_MS = 1_500_000
const PENALTY_GAP_MS = 300_000
const NEED_MS = 900_000
const NEED_MAX = 8

export interface Ping {
  /** Median of the samples. */
  ms: number
  at: number
  s: number[]
}

interface Memory {
  capOn: boolean
  pings: Map<string, Ping>
  good: Map<string, number>
  savedPings: string
  slowClear: Set<string>
  slowYgg: Set<string>
  need: Map<string, number>
}

let memory: Memory | null = null

/** Read once, at the first question: before the first bring-up, so that it dials the right relays at once. */
function known(): Memory {
  return memory ??= {
    capOn: device.get('zelna_conncap') !== '0',
    pings: loadPings(parse(device.get(PINGS))),
    good: loadGood(parse(device.get(GOOD)), world.now()),
    savedPings: device.get(PINGS) ?? '',
    slowClear: new Set(),
    slowYgg: new Set(),
    need: new Map(),
  }
}

/** For tests: a page that has just been loaded. */
export function forgetRanking(): void {
  memory = null
}

const idOf = (relay: { url: string }): string => relay.url.toLowerCase()

// ── Reading the stores ───────────────────────────────────────────────────────────────────────────────────────────

function parse(text: string | null): unknown {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return null
  }
}

function entriesOf(value: unknown): [string, unknown][] {
  return typeof value === 'object' && value !== null ? Object.entries(value).slice(0, STORE_MAX) : []
}

const isRelayId = (key: string): boolean => key.length <= 300 && /^(?:wss?|native):\/\/\S+$/.test(key)

function loadPings(stored: unknown): Map<string, Ping> {
  const pings = new Map<string, Ping>()
  for (const [url, value] of entriesOf(stored)) {
    if (!isRelayId(url) || typeof value !== 'object' || value === null) continue
    const { ms, at, s } = value as { ms?: unknown; at?: unknown; s?: unknown }
    // Older builds kept the last measurement alone.
    const samples = (Array.isArray(s) ? s : [ms])
      .filter((sample): sample is number => typeof sample === 'number' && sample >= 0 && sample < 600_000).slice(-SAMPLES)
    if (samples.length > 0) {
      pings.set(url, { ms: relayMedian(samples), at: Number.isFinite(at) ? (at as number) : 0, s: samples })
    }
  }
  return pings
}

function loadGood(stored: unknown, now: number): Map<string, number> {
  const { at, good } = (stored ?? {}) as { at?: unknown; good?: unknown }
  if (typeof at !== 'number' || !Number.isFinite(at)) return new Map()
  const fresh = (time: unknown) => typeof time === 'number' && time <= at && at - time <= GOOD_FRESH_MS
  return new Map(entriesOf(good).filter(([url, time]) => isRelayId(url) && fresh(time)).map(([url]) => [url, now]))
}

// ── Groups ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** Without it every relay stays open, and nothing is measured or charged. */
export const capOn = (): boolean => known().capOn

export function ownRelays(): RelayEntry[] {
  return relays.filter((relay) => relay.url && !isDirRelay(relay))
}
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
  /** The ClearNet part of `active`. */
  cn: Set<string>
}

export function relayPlan(): RelayPlan {
  const { slowClear, slowYgg } = known()
  const clear = relaySelect(clearNetRelays().map(relayRow), clearNetCap(), relayRttRelative(), slowClear)
  const ygg = relaySelect(yggRelays().map(relayRow), Infinity, true, slowYgg)
  // Borrowed relays are in the pool only while no own relay works: they never take one's place.
  const borrowed = relays.filter(isDirRelay).map((relay) => relay.url)
  return {
    active: new Set([...clear.active, ...ygg.active, ...borrowed]),
    cut: new Set([...clear.cut, ...ygg.cut]),
    cn: new Set(clear.active),
  }
}

export function activeRelaySet(): Set<string> {
  return capOn() ? relayPlan().cn : new Set(clearNetRelays().map((relay) => relay.url))
}

export function relayRow(relay: RelayEntry): RelayRankRow {
  const { pings, good, need } = known()
  const ping = pings.get(idOf(relay))
  return {
    url: relay.url,
    est: ping?.ms ?? Infinity,
    n: ping?.s.length ?? 0,
    good: good.has(idOf(relay)),
    up: relayUp(relay),
    caps: Number(relayOffers(relay, CAPABILITY.names)) + 2 * Number(relayOffers(relay, CAPABILITY.names2)),
    op: relayOpOf(relay),
    need: (need.get(relay.key) ?? 0) > world.now(),
  }
}

/** Relays on one /24 count as one operator's, like those the catalogue puts into one group. */
export function relayOpOf(relay: Pick<RelayEntry, 'url' | 'key'>): string {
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
  const { need } = known()
  need.delete(key.toLowerCase())
  need.set(key.toLowerCase(), world.now() + NEED_MS)
  if (need.size > NEED_MAX) need.delete(need.keys().next().value!)
}

// ── Measurements ─────────────────────────────────────────────────────────────────────────────────────────────────

export function relayPingMs(url: string): number {
  return known().pings.get(url.toLowerCase())?.ms ?? Infinity
}

export function noteRelayPing(url: string, ms: number | null): void {
  if (ms === null) return
  const { pings } = known()
  const s = [...(pings.get(url.toLowerCase())?.s ?? []), ms].slice(-SAMPLES)
  pings.set(url.toLowerCase(), { ms: relayMedian(s), at: world.now(), s })
  const own = new Set(ownRelays().map(idOf))
  for (const known of pings.keys()) if (!own.has(known)) pings.delete(known)
}

export function saveRelayPings(): void {
  const { pings } = known()
  const text = JSON.stringify(Object.fromEntries([...pings].slice(0, STORE_MAX)))
  if (text === known().savedPings) return
  if (device.set(PINGS, text)) known().savedPings = text
}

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
  const now = world.now()
  if (relay.penAt !== undefined && now - relay.penAt < PENALTY_GAP_MS) return
  relay.penAt = now
  noteRelayPing(relay.url, RPC_TIMEOUT)
  saveRelayPings()
}

// ── Who held a session ───────────────────────────────────────────────────────────────────────────────────────────

export function relayNoteGood(relay: RelayEntry): void {
  if (isDirRelay(relay)) return
  const { good } = known()
  const isNew = !good.has(idOf(relay))
  good.set(idOf(relay), world.now())
  if (isNew) relayGoodSave()
}

export function relayNotGood(relay: RelayEntry): void {
  known().good.delete(idOf(relay))
}

/** A run in which nothing worked leaves the last run's answer standing. */
export function relayGoodSave(): void {
  const own = ownRelays()
  if (run._wiped || run.locking || !own.some(relayUp)) return
  const { good } = known()
  const now = world.now()
  for (const relay of own) if (relayUp(relay)) good.set(idOf(relay), now)
  const ids = new Set(own.map(idOf))
  for (const url of good.keys()) if (!ids.has(url)) good.delete(url)
  device.set(GOOD, JSON.stringify({ v: 1, at: now, good: Object.fromEntries([...good].slice(0, STORE_MAX)) }))
}
