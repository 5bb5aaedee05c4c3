/**
 * The network engine of a desktop: the web view has no other way out than its proxy on this machine. It knows what it may reach
 * from the page alone, and lets nothing else pass. The overlay is a table of this stand-in: who is where on it.
 */
import { lookup } from 'node:dns/promises'
import { isIP, type Socket } from 'node:net'
import { performance } from 'node:perf_hooks'
import { sleep } from '../../src/base/time.ts'
import { Refusal, type Methods } from '../bridge.ts'
import { connectTo, fetchOver, ProxyFailed, tunnel, type Upstream } from '../network/dial.ts'
import type { Overlay } from '../network/overlay.ts'
import { Proxy, type Asked } from '../network/proxy.ts'

const RING = 512
type Mode = 'classic' | 'ygg' | 'ygg-only'
interface LogEvent {
  ts: number
  k: string
  m: string
}
interface Flow {
  c: number
  t: number
  l: string
  ms: number
  stages: { at: number; k: string; m: string }[]
}

const placeOf = (host: string, port: number): string => `${host.includes(':') ? `[${host}]` : host}:${port}`
/** The same address in the one form in which both sides can compare it. */
const normal = (host: string): string => (isIP(host) === 6 ? new URL(`http://[${host}]`).hostname.slice(1, -1) : host.toLowerCase())
const isOverlay = (host: string): boolean => isIP(host) === 6 && /^[23][0-9a-f]{2}:/.test(normal(host))

export class DeskEngine {
  readonly overlay: Overlay = new Map()
  /** An older shell, without the mode that lets nothing past the overlay. */
  knowsYggOnly = true
  /** Names that it looked up, and would find again without asking. */
  readonly names = new Set<string>()
  /** Commands that stay without an answer for so long. */
  lateMs = 0
  #mode: Mode = 'ygg'
  /** Until then a call for help may leave the overlay. */
  #helpUntil = 0
  #allowed = new Set<string>()
  #relays = new Set<string>()
  #upstream: { proxy: Upstream; spec: string; ok: number; fail: number } | undefined
  #proxy: Promise<Proxy> | undefined
  readonly #mesh = { attempts: 0, ok: 0, fallback: 0 }
  #tunnelled = 0
  #debug = false
  #count = 0
  #log: (LogEvent & { i: number })[] = []
  #flows: Flow[] = []

  /** How the web view is started: everything but the page itself leaves by the engine. */
  async flags(origin: string): Promise<string[]> {
    const { port } = await (this.#proxy ??= Proxy.start({ connect: (asked) => this.#connect(asked) }))
    return [`--proxy-server=socks5://127.0.0.1:${port}`, `--proxy-bypass-list=<-loopback>;${new URL(origin).host}`]
  }

  async stop(): Promise<void> {
    await (await this.#proxy)?.stop()
  }

  /** What the shell itself wants of a site takes the page's ways: its owner was told that everything does. */
  async fetch(address: string): Promise<Buffer> {
    const url = new URL(address)
    const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80)
    this.#allowed.add(placeOf(url.hostname, port))
    return fetchOver(await this.#connect({ host: url.hostname, port, byName: true }), url)
  }

  // ── Connections ────────────────────────────────────────────────────────────────────────────────────────────────

  async #connect(asked: Asked): Promise<Socket> {
    const start = Date.now()
    const flow: Flow = { c: ++this.#count, t: start, l: placeOf(asked.host, asked.port), ms: 0, stages: [] }
    const stage = (k: string, m: string): void => {
      flow.stages.push({ at: Date.now() - start, k, m })
      this.#note(k, `#${flow.c} ${m}`)
    }
    if (this.#debug) this.#flows = [flow, ...this.#flows].slice(0, RING)
    stage('accept', flow.l)
    try {
      const socket = await this.#route(asked, stage)
      this.#tunnelled++
      stage('done', 'connected')
      return socket
    } catch (error) {
      stage('done', `failed: ${(error as Error).message}`)
      throw error
    } finally {
      flow.ms = Date.now() - start
    }
  }

  /** Where a proxy is set, a failing one ends the attempt: nothing is dialled around it. */
  async #route({ host, port }: Asked, stage: (k: string, m: string) => void): Promise<Socket> {
    const place = placeOf(normal(host), port)
    if (isOverlay(host)) {
      this.#mesh.attempts++
      const there = this.#mode !== 'classic' && this.#relays.has(place) && this.overlay.get(place)
      if (!there) throw new Error('no such relay on the overlay')
      stage('tunnel', 'over the overlay')
      const socket = await connectTo(there.host, there.port)
      this.#mesh.ok++
      return socket
    }
    if (this.#mode === 'ygg-only' && Date.now() > this.#helpUntil) throw new Error('only the overlay may be used')
    if (!isIP(host) && !this.#allowed.has(place)) throw new Error('not allowed')
    stage('allow', place)
    if (!isIP(host)) this.names.add(host)
    const upstream = this.#upstream
    if (!upstream) {
      stage('classic', 'directly')
      return connectTo(host, port)
    }
    stage('proxy', upstream.spec)
    try {
      const socket = await tunnel(upstream.proxy, host, port)
      upstream.ok++
      return socket
    } catch (error) {
      upstream.fail++
      throw error
    }
  }

  #note(k: string, m: string): void {
    if (this.#debug) this.#log = [...this.#log, { i: (this.#log.at(-1)?.i ?? 0) + 1, ts: Date.now(), k, m }].slice(-RING)
  }

  // ── Commands ───────────────────────────────────────────────────────────────────────────────────────────────────

  /** What it takes, it takes at once; only the answer may be late. */
  async #answer<T>(value: T): Promise<T> {
    if (this.lateMs) await sleep(this.lateMs)
    return value
  }

  readonly methods: Methods = {
    zelna_net_allow: ({ specs }: { specs: string[] }) => {
      for (const spec of specs) {
        const [, place] = /^wss?:\/\/(.+:\d+)$/.exec(spec) ?? []
        if (place) this.#allowed.add(place)
      }
    },
    zelna_net_relays: ({ text }: { text: string }) => {
      this.#relays = new Set(text.split('\n').flatMap((line) => /^(\[.+\]:\d+)\?key=[0-9a-f]{64}&cert=\S+$/.exec(line)?.[1] ?? []))
    },
    zelna_net_sos_bypass: ({ ms }: { ms: number }) => {
      this.#helpUntil = ms ? Date.now() + ms : 0
      return this.#answer(true)
    },
    zelna_net_wipe_dns: () => this.names.clear(),
    zelna_transport_mode: ({ mode }: { mode: Mode }) => {
      if (mode !== 'classic' && mode !== 'ygg' && !(mode === 'ygg-only' && this.knowsYggOnly)) throw new Refusal('unknown mode')
      this.#mode = mode
      this.#note('transport', mode)
      return this.#answer(JSON.stringify({ mode }))
    },
    zelna_net_config: ({ spec }: { spec: string }) => {
      const { enabled, entries } = JSON.parse(spec) as { enabled: boolean; entries: { type: string; uri: string }[] }
      this.#upstream = enabled ? { ...readUri(entries[0]!.uri), ok: 0, fail: 0 } : undefined
      this.#note('transport', this.#upstream?.spec ?? 'no proxy')
      return this.#answer(JSON.stringify({ applied: this.#upstream?.spec }))
    },
    zelna_net_proxy_test: async ({ uri }: { uri: string }) => {
      const { proxy, spec } = readUri(uri)
      // A relay that the page wants anyway: whoever runs the proxy learns nothing more.
      const [, host, port] = /^\[?(.+?)\]?:(\d+)$/.exec([...this.#allowed][0] ?? '') ?? []
      try {
        const socket = await (host ? tunnel(proxy, host, Number(port)) : connectTo(proxy.host, proxy.port))
        socket.destroy()
        return this.#answer(JSON.stringify({ ok: true, spec }))
      } catch (error) {
        return this.#answer(JSON.stringify({ ok: false, err: error instanceof ProxyFailed ? 'proxy refused or gone' : 'nobody reached through it' }))
      }
    },
    zelna_dns_probe: async ({ host, port }: { host: string; port: number }) => {
      const start = performance.now()
      try {
        const found = await lookup(host, { all: true })
        return JSON.stringify({ ok: true, port, ms: performance.now() - start, sources: ['system'], addrs: found.map(({ address }) => address) })
      } catch {
        return JSON.stringify({ ok: false, port, ms: performance.now() - start, err: 'not found' })
      }
    },
    zelna_net_status: async () => {
      const proxy = await this.#proxy
      const asked = proxy?.asked ?? []
      const byName = asked.filter((one) => one.byName).length
      const { size } = this.overlay
      return JSON.stringify({
        engine: { ver: '0', git: 'stand-in' },
        ...(proxy && { proxy: { port: proxy.port, accepted: asked.length, tunnelled: this.#tunnelled, byName, byLiteral: asked.length - byName, mesh: this.#mesh } }),
        ygg: {
          ready: size > 0, peers: size, up: size, enabled: this.#mode !== 'classic', primed: size > 0, priming: false,
          list: [...this.overlay.keys()].map((a) => ({ a, lat: 1, up: true })),
        },
        dns: {}, ...(this.#upstream && { upstream: { spec: this.#upstream.spec, ok: this.#upstream.ok, fail: this.#upstream.fail } }),
      })
    },
    zelna_net_debug: ({ on }: { on: boolean }) => {
      this.#debug = on
      if (!on) [this.#log, this.#flows] = [[], []]
      return this.#answer(on)
    },
    zelna_net_logs: ({ since }: { since: number | null }) => ({
      items: this.#log.filter(({ i }) => i > (since ?? 0)).map(({ ts, k, m }) => ({ ts, k, m })), next: this.#log.at(-1)?.i ?? since ?? 0,
    }),
    zelna_net_trace: ({ limit }: { limit: number }) => JSON.stringify({
      flows: { items: this.#flows.slice(0, limit) },
      metrics: { proxy: { tunnelled: this.#tunnelled }, ygg: { enabled: this.#mode !== 'classic', primed: this.overlay.size > 0 }, trace: { kept: this.#flows.length } },
    }),
    zelna_net_clear_trace: () => void (this.#flows = []),
  }
}

/** Gives the proxy, and the one text of it that may be shown. */
function readUri(uri: string): { proxy: Upstream; spec: string } {
  const [, type, login, host, port] = /^(socks5|http):\/\/(?:([^@]*)@)?\[?([^\]/?#]+?)\]?:(\d+)$/.exec(uri) ?? []
  if (!type || !host) throw new Refusal('unsupported proxy')
  const [user, password] = (login?.split(':') ?? []).map(decodeURIComponent)
  return { proxy: { type: type as 'socks5' | 'http', host, port: Number(port), ...(user !== undefined && { user, password }) }, spec: `${type}://${placeOf(host, Number(port))}` }
}
