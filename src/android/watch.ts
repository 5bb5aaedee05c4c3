/**
 * What the phone listens for while the client is closed: proofs for mailboxes, always as many, in an order that tells nothing.
 * Which of them are real neither the relays nor the phone can say, nor whose they are.
 */
import { b64enc } from '../base/base64.ts'
import { gConcat, hex, HEX32, unhex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { shellOffers } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { req_hello, wake_tag_derive, watch_decoys_for, watch_queue, watch_set, watch_window } from '../core/index.ts'
import { sessionSeedHex } from '../messaging/index.ts'
import { ownedLabels, ownRelays } from '../net/index.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { watchWanted } from './bells.ts'
import { nativeTargetOf } from './engine/socket.ts'
import { ksCall } from './key-store.ts'

const WATCH_SET = 640
const WATCH_WIN_MAX = 64
const WATCH_WIN_MIN = 8
const WATCH_RELAYS = 2
const UPKEEP_MS = 30_000
const SALT = 'zelna_watch_salt'
const PROOFS = 49

/** What was handed over last: its signature, or "clear". */
let handed = ''
let handedLive: boolean | undefined
let salt: Uint8Array | undefined
let decoys: { relays: string; entries: Uint8Array } | undefined
const windows = new Map<PeerKey, { made: string; entries: Uint8Array }>()

/**
 * The next counters of a peer: holes that may still fill first, then what comes. One that was opened is never watched again,
 * or it would ring twice.
 */
export function watchCtrs(peer: PeerKey, width: number): number[] {
  const cursor = state.recvCursor[peer] ?? 0
  const done = new Set((state.recvDone[peer] ?? []).filter((counter) => counter >= cursor))
  const top = Math.max(cursor, ...[...done].map((counter) => counter + 1))
  const holes: number[] = []
  for (let at = cursor; at < top && holes.length < Math.floor(width / 4); at++) if (!done.has(at)) holes.push(at)
  return [...holes, ...Array.from({ length: width - holes.length }, (_, at) => top + at)]
}

/** Phones spread over the relays instead of all taking the first of the list. */
function watchRank(key: string): number {
  try {
    if (!salt) {
      const stored = device.get(SALT)
      salt = stored ? unhex(stored) : crypto.getRandomValues(new Uint8Array(16))
      if (!stored) device.set(SALT, hex(salt))
    }
    const tag = wake_tag_derive(salt, unhex(key))
    return new DataView(tag.buffer, tag.byteOffset).getUint32(0)
  } catch {
    return 0
  }
}

interface Plan {
  sig: string
  /** The text for the phone. */
  build(): string
}

/** Null: there is nothing to listen for, or nowhere. */
export function watchPlan(): Plan | null {
  const chosen = ownRelays()
    .filter((relay) => HEX32.test(relay.key) && nativeTargetOf(relay))
    .sort((a, b) => Number(b.anonCh.ready()) - Number(a.anonCh.ready()) || watchRank(a.key) - watchRank(b.key))
    .slice(0, WATCH_RELAYS)
  if (!chosen.length) return null
  const labels = ownedLabels()
  const candidates = Object.entries(state.contacts)
    .filter(([key, c]) => c.bellIn && c.bellTx?.on && !c.muted && !c.blocked && !c.saved && state.sessions[key])
    .sort(([, a], [, b]) => b.lastSeen - a.lastSeen)
  const room = WATCH_SET - labels.length
  const count = Math.min(candidates.length, Math.floor(room / WATCH_WIN_MIN))
  const width = count ? Math.min(WATCH_WIN_MAX, Math.floor(room / count)) : 0
  if (!labels.length && !count) return null

  const taken = candidates.slice(0, count).map(([key, c]) => {
    const counters = watchCtrs(key, width)
    const sign = [key, counters.join('.'), sessionSeedHex(state.sessions[key])?.slice(0, 16), c.bellIn!.slice(0, 8)].join(':')
    return { key, counters, sign, bellKey: c.bellIn! }
  })
  const relays = gConcat(...chosen.map(({ key }) => unhex(key)))
  const named = chosen.map(({ key }) => key).join(',')
  return { sig: [named, labels.join(','), width, ...taken.map(({ sign }) => sign)].join('|'), build }

  function build(): string {
    const entries = labels.flatMap((label) => attempt(() => watch_queue(state.account!, BigInt(label), relays)) ?? [])
    let used = entries.length
    for (const { key, counters, sign, bellKey } of taken) {
      const made = `${named}|${sign}`
      const known = windows.get(key)
      const window = known?.made === made ? known.entries : attempt(() => gConcat(...runsOf(counters).map(([from, length]) =>
        watch_window(state.sessions[key]!, unhex(key), state.mySign!, from, length, unhex(bellKey), relays))))
      if (!window) continue
      windows.set(key, { made, entries: window })
      entries.push(window)
      used += width
    }
    for (const key of windows.keys()) if (!taken.some((one) => one.key === key)) windows.delete(key)
    // Never drawn anew: decoys that come and go would show what stays.
    if (decoys?.relays !== named) decoys = { relays: named, entries: watch_decoys_for(state.account!, WATCH_SET, relays) }
    const filling = decoys.entries
    const size = PROOFS + 64 * chosen.length
    const set = watch_set(gConcat(...entries, filling.subarray(0, (WATCH_SET - used) * size)), chosen.length)
    try {
      return JSON.stringify({
        v: 2,
        relays: chosen.map((relay, at) => ({ open: { route: 'auto', ...nativeTargetOf(relay) }, key: relay.key, watch: b64enc(set.request(at)) })),
        hello: b64enc(req_hello(true)),
        expect: b64enc(set.expect),
        title: 'Zelna',
        body: t('notify.body'),
      })
    } finally {
      set.free()
    }
  }
}

function attempt<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch {
    // It stays out of this set, and a decoy takes its place.
    return undefined
  }
}

function runsOf(counters: readonly number[]): [from: number, length: number][] {
  const runs: [number, number][] = []
  for (const counter of counters) {
    const last = runs.at(-1)
    if (last && last[0] + last[1] === counter) last[1]++
    else runs.push([counter, 1])
  }
  return runs
}

/** `live`: this page goes on polling, and rings by itself. */
export async function watchPush(live: boolean, doc: string): Promise<void> {
  if (!shellOffers('ZelnaVault.watchSet') || !state.account || run.locking) return
  if (state.migrated) return watchKill()
  try {
    const plan = watchWanted() ? watchPlan() : null
    if (!plan) {
      if (handed === 'clear') return
      handed = 'clear'
      await ksCall('watchClear')
      return
    }
    if (plan.sig === handed && live === handedLive) return
    await ksCall('watchSet', { cfg: plan.build(), live, doc })
    handed = plan.sig
    handedLive = live
  } catch {
    // The next call tries again.
  }
}

/** The phone had taken over, and the lock was called off. */
export const claimWatch = (doc: string): Promise<void> => {
  handedLive = undefined
  return watchPush(true, doc)
}

/** The account leaves this device. */
export function watchKill(): void {
  handed = 'clear'
  handedLive = salt = decoys = undefined
  windows.clear()
  void ksCall('watchClear', { wipe: true }).catch(() => {})
}

export function watchArm(doc: string): void {
  if (!shellOffers('ZelnaVault.watchSet')) return
  // While the client comes to rest for a lock, the phone has taken over already.
  const push = (): void => void (run._fetchFrozen || watchPush(true, doc))
  setInterval(push, UPKEEP_MS)
  document.addEventListener('visibilitychange', () => document.hidden && push())
  push()
}
