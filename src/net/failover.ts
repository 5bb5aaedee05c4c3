/**
 * The last road when no relay answers at all: a signed list of further relays, fetched from sources that nobody has to
 * trust. Only the publisher's signature makes a list true, and it names each relay with its key.
 */
import { b64dec } from '../base/base64.ts'
import { device } from '../base/device.ts'
import { lateRoom } from '../base/late.ts'
import { span } from '../base/time.ts'
import { verify_relay_list, type RelayList } from '../core/index.ts'
import { Attempts, FAILOVER_AFTER_MS, RELAY_FALLBACK_MAX } from './directory.ts'
import { bringUpAll } from './pool.ts'
import { _fbRelaySpecs, relays, relayUp } from './relays.ts'
import { currentServersText, parseSpec } from './servers.ts'
import { overlayOnly, shellEngine } from './shell.ts'
import { outage } from './status.ts'
import { world } from './world.ts'

const VERSION = 'zelna_relaylist_ver'
const CACHE = 'zelna_relaylist_cache'

let fetching = false
const attempts = new Attempts()

/** HTTPS addresses of the list, in the order in which they are tried. A build without any never fetches. */
function sources(): string[] {
  return world.config('ZELNA_RELAY_FALLBACK_URLS').split(/\s+/).filter((url) => url !== '')
}

/** True when the list verified, whether or not it brought new relays. `reconnect` opens them at once. */
export function ingestRelayListBlob(b64: string, reconnect: boolean): boolean {
  const list = readList(b64)
  const floor = Number.parseInt(device.get(VERSION) ?? '', 10) || 0
  // An older list, however well signed, may name relays that were given up since.
  if (!list || list.version < floor) return false
  let added = 0
  for (const entry of list.relays) {
    if (_fbRelaySpecs.length >= RELAY_FALLBACK_MAX) break
    const spec = specOf(entry)
    if (!spec || _fbRelaySpecs.includes(spec)) continue
    _fbRelaySpecs.push(spec)
    added++
  }
  device.set(VERSION, String(list.version))
  device.set(CACHE, b64.trim())
  if (reconnect && added > 0) void bringUpAll(currentServersText())
  return true
}

function readList(b64: string): RelayList | null {
  try {
    return verify_relay_list(b64dec(b64.trim()))
  } catch {
    return null
  }
}

/** The publisher signed the entry, not its form: one that is malformed is left out. */
function specOf({ addr, key }: RelayList['relays'][number]): string | undefined {
  if (typeof addr !== 'string' || typeof key !== 'string' || !/^[0-9a-f]{64}$/i.test(key)) return undefined
  const scheme = world.page().https || shellEngine()?.secureOnly ? 'wss' : 'ws'
  return parseSpec(`${scheme}://${addr}?key=${key.toLowerCase()}`)?.spec
}

/** At start: the list of an earlier run is verified again, without any request. */
export function seedCachedFallback(): void {
  const cached = device.get(CACHE)
  if (cached) ingestRelayListBlob(cached, false)
}

/** Run every few seconds. It looks at the pool only, and fetches after the whole pool was down for a while. */
export function maybeFailover(): void {
  if (fetching || sources().length === 0 || overlayOnly()) return
  if (relays.some(relayUp)) {
    outage.poolDownSince = 0
    return attempts.forget()
  }
  const now = world.now()
  outage.poolDownSince = Math.min(outage.poolDownSince || now, now)
  if (now - outage.poolDownSince < span(FAILOVER_AFTER_MS) || !attempts.isDue()) return
  attempts.note()
  void bootstrapFallback()
}

async function bootstrapFallback(): Promise<void> {
  fetching = true
  try {
    for (const url of sources()) {
      const text = await (shellEngine()?.fetchText?.(url) ?? world.fetchText(url))
      if (text !== null && ingestRelayListBlob(text, true)) return
    }
  } finally {
    fetching = false
  }
}

/** Relays of the registry, which need no publisher. They come once the page is idle: long before an outage lasts long enough. */
export const borrowing = lateRoom(() => import('./borrowing.ts'))
/** Run every few seconds beside `maybeFailover`. */
export const maybeDirFallback = (): void => void borrowing.room?.watchPool()
