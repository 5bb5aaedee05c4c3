/**
 * What is known of the relays, kept over restarts: the round trips measured last, and who held a session when this device
 * was last in use.
 */
import { device } from '../base/device.ts'
import { run } from '../state/run.ts'
import { isDirRelay } from './directory.ts'
import { ownRelays, relayUp } from './relays.ts'
import { relayMedian } from './select.ts'
import type { RelayEntry } from './types.ts'
import { world } from './world.ts'

const PINGS = 'zelna_relay_ping'
const GOOD = 'zelna_relay_good'
const STORE_MAX = 64
const SAMPLES = 3
const GOOD_FRESH_MS = 1_500_000

export interface Ping {
  /** Median of the samples. */
  ms: number
  at: number
  s: number[]
}

interface History {
  pings: Map<string, Ping>
  good: Map<string, number>
  savedPings: string
}

let history: History | null = null

/** Read once, at the first question: before the first bring-up, so that it dials the right relays at once. */
function known(): History {
  return history ??= {
    pings: loadPings(parse(device.get(PINGS))),
    good: loadGood(parse(device.get(GOOD)), world.now()),
    savedPings: device.get(PINGS) ?? '',
  }
}

export function forgetHistory(): void {
  history = null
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

// ── Round trips ──────────────────────────────────────────────────────────────────────────────────────────────────

/** For whoever looks inside: nothing else was measured, and these worked when the device was last in use. */
export function rankAs(pings: Readonly<Record<string, number>>): void {
  const { pings: table, good } = known()
  table.clear()
  for (const [url, ms] of Object.entries(pings)) {
    table.set(url.toLowerCase(), { ms, at: world.now(), s: [] })
    good.set(url.toLowerCase(), world.now())
  }
}

export const pingOf = (relay: RelayEntry): Ping | undefined => known().pings.get(idOf(relay))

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

// ── Who held a session ───────────────────────────────────────────────────────────────────────────────────────────

export const wasGood = (relay: RelayEntry): boolean => known().good.has(idOf(relay))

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
