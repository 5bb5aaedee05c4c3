/** What the page tells the desktop's network engine, and asks of it. Every answer is waited for only so long. */
import { messageOf } from '../../base/errors.ts'
import { now, since, withTimeout } from '../../base/time.ts'
import { effectiveYggRelays, yggTableEntries } from '../../transport/index.ts'
import { command } from '../commands.ts'
import { proxyConfig, proxySpec } from './uri.ts'

const TELL_MS = 1000
const CONFIG_MS = 1500
const STATUS_MS = 1500
const TEST_MS = 8000

/** Null for a refusal, for silence, and for a command that this shell doesn't know. */
export const bounded = <T>(name: string, values: object | undefined, ms: number): Promise<T | null> =>
  withTimeout(command(name, values) as Promise<T>, ms).catch(() => null)

export const parsed = <T>(answer: unknown): T | null => {
  if (typeof answer !== 'string') return (answer as T | undefined) ?? null
  try {
    return JSON.parse(answer) as T
  } catch {
    return null
  }
}

/** Scheme, host and port. The engine refuses an address without its port. */
export function allowSpec(url: string): string {
  if (!URL.canParse(url)) return url
  const { protocol, hostname, port } = new URL(url)
  return `${protocol}//${hostname}:${port || (protocol === 'wss:' ? 443 : 80)}`
}

export async function allowRelays(urls: readonly string[]): Promise<void> {
  const specs = urls.filter((url) => /^wss?:\/\//.test(url)).map(allowSpec)
  if (specs.length) await bounded('zelna_net_allow', { specs }, TELL_MS)
}

/** The overlay's relays with the certificates that they are known by. */
export const tableText = (table = effectiveYggRelays()): string => yggTableEntries(table)
  .filter(({ overlay, err }) => overlay && !err).map(({ id, key, cert }) => `${id}?key=${key}&cert=${cert}`).join('\n')
export const tellTable = (text = tableText()): Promise<unknown> => bounded('zelna_net_relays', { text }, TELL_MS)

// ── The proxy ────────────────────────────────────────────────────────────────────────────────────────────────────

export type Outcome = { ok: true; spec?: string } | { ok: false; err: string }
const refusal = (error: unknown): Outcome => ({ ok: false, err: messageOf(error) || 'rejected' })

/** `late`: told when the engine takes the proxy after all, once nobody waits for it any more. */
export async function pushProxy(uri: string, late?: () => void): Promise<Outcome> {
  let waiting = true
  const asked = command('zelna_net_config', { spec: proxyConfig(uri) }).then((answer): Outcome => {
    if (!waiting) late?.()
    return { ok: true, spec: parsed<{ applied?: string }>(answer)?.applied }
  }, refusal)
  const outcome = await withTimeout(asked, CONFIG_MS).catch(() => null)
  waiting = false
  // It may have taken the proxy and said so too late: only what it does now is true.
  return outcome ?? ((await runs(uri)) ? { ok: true, spec: proxySpec(uri) } : { ok: false, err: 'timeout' })
}

async function runs(uri: string): Promise<boolean> {
  const status = await engineStatus()
  return !!status && (status.upstream?.spec ?? '') === (uri.trim() && proxySpec(uri))
}

/** The whole way through a proxy, beside the one in use. */
export async function testProxy(uri: string): Promise<Outcome> {
  const asked = command('zelna_net_proxy_test', { uri }).then((answer): Outcome => {
    const verdict = parsed<{ ok?: boolean; err?: string; spec?: string }>(answer)
    return verdict?.ok ? { ok: true, spec: verdict.spec } : { ok: false, err: verdict?.err || 'rejected' }
  }, refusal)
  return withTimeout(asked, TEST_MS).catch((): Outcome => ({ ok: false, err: 'timeout' }))
}

const FORGET_MS = 700
/** It outlives a wipe, and would go on to know whom the page called, and how: back to what a fresh install has. */
export const forgetNetwork = (): Promise<unknown> => Promise.all(Object.entries({
  zelna_net_sos_bypass: { ms: 0 },
  zelna_transport_mode: { mode: 'ygg' },
  zelna_net_relays: { text: '' },
  zelna_net_config: { spec: proxyConfig('') },
  zelna_net_clear_trace: undefined,
  zelna_net_debug: { on: false },
  zelna_net_wipe_dns: undefined,
}).map(([name, values]) => bounded(name, values, FORGET_MS)))

// ── How it is doing ──────────────────────────────────────────────────────────────────────────────────────────────

export interface EngineStatus {
  engine?: { ver?: string; git?: string }
  /** Its proxy on this machine, through which the page reaches everything. Absent: the engine is off. */
  proxy?: {
    port?: number
    accepted?: number
    tunnelled?: number
    byName?: number
    byLiteral?: number
    mesh?: { attempts?: number; ok?: number; fallback?: number }
  }
  ygg?: {
    ready?: boolean
    peers?: number
    up?: number
    enabled?: boolean
    primed?: boolean
    priming?: boolean
    list?: { a: string; lat?: number; up?: boolean; e?: string }[]
    last_err?: { e?: string; age?: number }
  }
  dns?: { doh_queries?: number; doq?: { queries?: number }; cache_hits?: number; ladder_runs?: number; served_baked?: number }
  upstream?: { spec?: string; ok?: number; fail?: number }
}
export async function engineStatus(): Promise<EngineStatus | null> {
  const status = parsed<EngineStatus>(await bounded('zelna_net_status', undefined, STATUS_MS))
  if (status?.engine) name = `${status.engine.ver || '?'} · ${status.engine.git || '?'}`
  return status
}

const ASK_AGAIN_MS = 30_000
let name = ''
let askedAt = 0
/** Asks by the way while it isn't known. */
export function engineName(): string {
  if (!name && since(askedAt) > ASK_AGAIN_MS) {
    askedAt = now()
    void engineStatus()
  }
  return name
}
