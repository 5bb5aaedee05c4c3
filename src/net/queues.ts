/**
 * The own delivery queues: mailboxes with unlinkable ids into which strangers write first. Relays keep a registration
 * for a limited time, so each queue is registered on every connect and every few hours, and fetched from every relay.
 */
import { hex, unhex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { sxT } from '../base/faults.ts'
import { span } from '../base/time.ts'
import {
  open_local, queue_id_for, req_fetch_queue, req_register_queue, req_register_wake, resp_envelopes, seal_local,
  wake_tag_derive,
} from '../core/index.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { keys, may, yieldWriterLock } from '../vault/index.ts'
import { ports } from './ports.ts'
import { ownsPrekeys } from './prekeys.ts'
import { anyReady, relays } from './relays.ts'
import { FETCH_LIST_CAP, SPOOL_MAX, verSettled } from './tuning.ts'
import type { RelayEntry } from './types.ts'
import { world, type Timer } from './world.ts'

/** Mean time between two registrations of one queue at one relay. */
const QREG_EVERY = 21_600_000
const PUSH_SECRET = 'zelna_push_secret'

// ── Which queues ─────────────────────────────────────────────────────────────────────────────────────────────────

/** 0 is the queue of the public card, the others were made for invites. */
export const ownedLabels = (): number[] => [...new Set([0, ...state.invites.map(({ label }) => label)])]

/** Anybody may find these queues, so whoever writes into them brings proof of work. */
const powLabels = (): number[] => [0, ...state.invites.filter(({ pow }) => pow).map(({ label }) => label)]

// ── Registration ─────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * The first failure ends it; the next connect or timer does the rest. An account that moved registers elsewhere, and a tab that
 * only reads may not know yet which queues are gone.
 */
export async function registerQueues(relay: RelayEntry, labels: number[] = ownedLabels()): Promise<void> {
  if (!may('represent') || !state.account) return
  const relayKey = unhex(relay.key)
  const pow = powLabels()
  try {
    for (const label of labels) {
      // Taken back meanwhile.
      if (!ownedLabels().includes(label)) continue
      await relay.anonCh.rpc(req_register_queue(state.account!, BigInt(label), pow.includes(label), relayKey))
    }
    if (!pushConfigured()) return
    ports.features.queuesRegistered(labels)
    await bindWakes(relay, labels)
  } catch {
    // As above.
  }
}

/** Tells a relay by which tag to ring for each queue. */
export async function bindWakes(relay: RelayEntry, labels: readonly number[]): Promise<void> {
  const secret = pushSecret()
  if (!secret) return
  for (const label of labels) {
    const tag = wake_tag_derive(secret, queue_id_for(state.account!, BigInt(label)))
    await relay.anonCh.rpc(req_register_wake(state.account!, BigInt(label), tag, unhex(relay.key)))
  }
}

/** One timer for each relay and queue, all at random moments: the queues of one owner never refresh together. */
export function qregArm(relay: RelayEntry): void {
  qregStop(relay)
  for (const label of ownedLabels()) qregArmOne(relay, label)
}

export function qregStop(relay: RelayEntry): void {
  for (const timer of relay.qregT?.values() ?? []) world.cancel(timer)
  relay.qregT = new Map()
}

/** For the diagnostics. */
export const registered = { again: 0 }

export function qregArmOne(relay: RelayEntry, label: number): void {
  const timers: Map<number, Timer> = relay.qregT ??= new Map()
  world.cancel(timers.get(label))
  timers.set(label, world.after(sxT('qReg', span(QREG_EVERY)) * (0.5 + world.random()), async () => {
    const current = () => relay.qregT === timers && relays.includes(relay) && ownedLabels().includes(label)
    if (!current()) return void timers.delete(label)
    if (ownsPrekeys() && relay.anonCh.ready()) {
      registered.again++
      await registerQueues(relay, [label])
    }
    if (current()) qregArmOne(relay, label)
  }))
}

// ── Waking a closed client ───────────────────────────────────────────────────────────────────────────────────────

/** The notifier's address and its public key, "" without one. */
export const PUSH_URL = (): string => world.config('ZELNA_PUSH_URL')
export const PUSH_VAPID = (): string => world.config('ZELNA_PUSH_VAPID')

const pushConfigured = (): boolean => device.isOn('zelna_notify') && !!PUSH_URL() && !!PUSH_VAPID()

/**
 * From it each queue's wake tag is derived. Kept sealed under the device secret: a copy of the small settings alone must
 * not tell which queues are one person's. Null while either store is closed; then no tag is made and push stays off.
 */
export function pushSecret(): Uint8Array | null {
  const { deviceSecret } = keys
  if (!deviceSecret) return null
  const stored = device.get(PUSH_SECRET)
  if (stored) {
    try {
      return open_local(deviceSecret, unhex(stored))
    } catch {
      // The device secret was changed meanwhile: a new one takes its place, and the tags follow.
    }
  }
  const secret = crypto.getRandomValues(new Uint8Array(32))
  return device.set(PUSH_SECRET, hex(seal_local(deviceSecret, secret))) ? secret : null
}

// ── Fetching ─────────────────────────────────────────────────────────────────────────────────────────────────────

const mayFetch = (): boolean => may('fetch') && !!state.account

/** Of one queue at one relay in one pass: a full queue is empty then. */
const MOST_LOOKS = 300
/** So many first texts since the last pass come from nobody who wants to talk. */
const FLOOD_LOOKS = 20
/** Of one pass, beyond the first look into each queue. */
const MORE_MS = 20_000
const LAST_MS = 5000

/**
 * Every own queue from every ready relay, into the spool, which is then drained. Never fails. True when somebody floods a queue:
 * then the next pass should come soon.
 */
export async function pollQueues(): Promise<boolean> {
  if (!mayFetch() || run.pollingQueues || !anyReady('anonCh')) return false
  run.pollingQueues = true
  let isFlooded = false
  try {
    // One that tells its version only now would get a request of another size.
    const pads = new Map(relays.filter(verSettled).map((relay) => [relay, ports.messaging.queuePad(relay)]))
    const until = performance.now() + MORE_MS
    // First one look into each queue: what came there waits for no relay that has more in another, or says so.
    const full = new Map<number, readonly RelayEntry[]>()
    for (const label of ownedLabels()) {
      if (!await mayLook()) break
      full.set(label, await lookInto(label, [...pads.keys()], pads))
    }
    await ports.messaging.drainSpool()
    for (const [label, more] of full) isFlooded = await emptyQueue(label, more, pads, until) || isFlooded
    await ports.messaging.drainSpool()
    await ports.messaging.pollStrangers()
  } catch (error) {
    console.warn('Zelna: queue poll:', messageOf(error))
  } finally {
    run.pollingQueues = false
    if (run._yieldPending) yieldWriterLock()
  }
  return isFlooded
}

/** Asks again at once wherever an answer had no room for all: who fills a queue must not keep others out. True for a flood. */
async function emptyQueue(label: number, more: readonly RelayEntry[], pads: ReadonlyMap<RelayEntry, number>, until: number): Promise<boolean> {
  let full = more
  let looks = 1
  for (; full.length && looks < MOST_LOOKS && performance.now() < until; looks++) {
    if (!await mayLook()) return false
    full = await lookInto(label, full, pads)
  }
  return looks >= FLOOD_LOOKS
}

/** Before relays delete a queue: whoever wrote there a moment ago reads that it was sent. A flood holds this up no longer. */
export async function lastLook(label: number, asked: readonly RelayEntry[]): Promise<void> {
  const pads = new Map(asked.map((relay) => [relay, ports.messaging.queuePad(relay)]))
  await emptyQueue(label, asked, pads, performance.now() + LAST_MS)
  await ports.messaging.drainSpool()
}

/** A full spool would push out saved mail for new. */
async function mayLook(): Promise<boolean> {
  if (state.spool.length >= SPOOL_MAX / 4) await ports.messaging.drainSpool()
  return !spoolFull() && mayFetch()
}

/** Those of the relays that have more. */
async function lookInto(label: number, asked: readonly RelayEntry[], pads: ReadonlyMap<RelayEntry, number>): Promise<readonly RelayEntry[]> {
  const answers = await Promise.all(asked.map((relay) => fetchQueue(relay, label, pads.get(relay) ?? 0)))
  return asked.filter((_, at) => answers[at])
}

const spoolFull = (): boolean => state.spool.length >= SPOOL_MAX

/** True when the relay has more. */
async function fetchQueue(relay: RelayEntry, label: number, pad: number): Promise<boolean> {
  if (!relay.anonCh.ready() || !verSettled(relay)) return false
  try {
    const request = req_fetch_queue(state.account!, BigInt(label), unhex(relay.key), pad)
    const list = resp_envelopes(await relay.anonCh.rpc(request))
    try {
      const envelopes = Array.from({ length: Math.min(list.len, FETCH_LIST_CAP) }, (_, at) => list.get(at))
        .filter((envelope) => envelope !== undefined)
      ports.messaging.spoolEnvelopes(envelopes, label)
      return list.deferred.length > 0 && envelopes.length > 0
    } finally {
      list.free()
    }
  } catch {
    return false // This relay adds nothing to this pass.
  }
}
