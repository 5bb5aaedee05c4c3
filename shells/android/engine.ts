/**
 * The phone's network engine: it dials relays for the page and hands their messages over, no more than the page has asked for.
 * `#connect` alone decides which way a connection leaves the phone. The overlay is a table of this stand-in: who is where on it.
 */
import type { Socket } from 'node:net'
import type { RelaySocket } from '../../relay/direct.ts'
import { dec, enc, gConcat, readU32le, u32le } from '../../src/base/bytes.ts'
import type { NativeTarget } from '../../src/net/types.ts'
import { connectTo, ProxyFailed, relaySocket, tunnel, type Upstream } from '../network/dial.ts'
import type { Overlay } from '../network/overlay.ts'
import type { Updater } from '../updater.ts'
import type { EnginePolicy, ProxyRecord, Wish } from './policy.ts'

const WINDOW = 64
const FETCH_MS = 30_000
/** Names of the frames that it takes and sends. */
const [OPEN, SEND, CLOSE, CREDIT, HELLO] = [0x01, 0x02, 0x03, 0x04, 0x05]
const [SECRET, GETCFG, SETCFG, PROBE, FETCH, STATUS] = [0x06, 0x07, 0x08, 0x09, 0x0a, 0x0b]
const [OPENED, MSG, CLOSED, ERR, READY, POLICY, RESULT] = [0x81, 0x82, 0x83, 0x84, 0x85, 0x86, 0x87]
const CAP_YGG = 0x01
/** Each stream is a connection of its own: nothing ties one that asks about names to the rest. */
const CAP_EPH = 0x08
/** It allows relays on this very machine, without TLS. */
const CAP_DIAG = 0x20
const MODES = ['', 'standard', 'strict', 'any']
const WAYS = ['', 'mesh', 'direct', 'socks5', 'http', 'https', 'vless']
/** Why a connection failed, as the page tells it apart. */
const [BARRED, NO_PROXY, UNREACHABLE] = [2, 3, 9]

/** The phone's updater is asked on the same road. */
const UPDATES: Record<number, (updater: Updater, body: Buffer) => object> = {
  0x0c: (updater) => updater.status(),
  0x0d: (updater, body) => updater.offer(body.subarray(4, 4 + body.readUInt32LE()), body.subarray(4 + body.readUInt32LE())),
  0x0e: (updater, body) => updater.table(body),
  0x0f: (updater, body) => updater.chunk(body.subarray(4), body.readUInt32LE()),
  0x10: (updater) => updater.finish(),
  0x11: (updater) => updater.install(),
  0x12: (updater) => updater.clear(),
}

type Way = 'mesh' | 'direct' | Upstream['type']
interface Stream {
  way?: Way
  socket?: RelaySocket
  credit: number
  waiting: Uint8Array[]
}
class Failed extends Error {
  constructor(readonly cls: number) {
    super(`class ${cls}`)
  }
}
const classOf = (error: unknown): number => (error instanceof Failed ? error.cls : error instanceof ProxyFailed ? NO_PROXY : UNREACHABLE)

export class Engine {
  /** To the page, as text. */
  send: (frame: string) => void = () => {}
  readonly overlay: Overlay = new Map()
  readonly #streams = new Map<number, Stream>()
  #proxyUp: boolean | undefined
  #failed = { count: 0, last: 0 }

  constructor(readonly policy: EnginePolicy, readonly updater?: Updater) {}

  take(text: string): void {
    const frame = new Uint8Array(Buffer.from(text, 'base64'))
    const id = readU32le(frame, 1)
    const payload = frame.slice(5)
    const stream = this.#streams.get(id)
    switch (frame[0]) {
      case HELLO:
        // Another page: nothing of the one before goes on.
        this.stop()
        this.#tell(READY, 0, Uint8Array.of(1, CAP_DIAG | CAP_EPH | (this.policy.config.yggEnabled ? CAP_YGG : 0)))
        return this.#tellPolicy()
      case OPEN: return void this.#open(id, JSON.parse(dec(payload)) as NativeTarget)
      case SEND: return void stream?.socket?.send(payload)
      case CREDIT:
        if (stream) stream.credit += readU32le(payload)
        return this.#deliver(id)
      case CLOSE:
        this.#drop(id)
        return this.#tell(CLOSED, id, payload.slice(0, 2))
      default: return void this.#answer(frame[0]!, payload.slice(0, 4), payload.subarray(4))
    }
  }

  stop(): void {
    for (const id of [...this.#streams.keys()]) this.#drop(id)
  }

  #tell(type: number, id: number, payload: Uint8Array): void {
    this.send(Buffer.from(gConcat(Uint8Array.of(type), u32le(id), payload)).toString('base64'))
  }

  #tellPolicy(): void {
    const { mode, proxy, yggEnabled } = this.policy.config
    const flags = (proxy.type === 'none' ? 0 : 1) | (this.#proxyUp ? 2 : 0) | (yggEnabled ? 4 : 0)
    this.#tell(POLICY, 0, Uint8Array.of(MODES.indexOf(mode), flags))
  }

  // ── Streams ────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Where only the proxy may be used, a failing one ends the attempt: nothing is dialled around it. */
  async #connect({ kind, host, port, bypass }: Pick<NativeTarget, 'kind' | 'host' | 'port' | 'bypass'>): Promise<[Way, Socket]> {
    const { mode, yggEnabled, yggOnly } = this.policy.config
    if (kind === 'ygg') {
      const place = yggEnabled && this.overlay.get(`[${host}]:${port}`)
      if (!place) throw new Failed(yggEnabled ? UNREACHABLE : BARRED)
      return ['mesh', await connectTo(place.host, place.port)]
    }
    if (yggOnly && bypass !== 'sos') throw new Failed(BARRED)
    const proxy = this.policy.upstream()
    if (proxy) {
      try {
        const socket = await tunnel(proxy, host, port)
        this.#noteProxy(true)
        return [proxy.type, socket]
      } catch (error) {
        this.#noteProxy(!(error instanceof ProxyFailed))
        if (mode !== 'any' || !(error instanceof ProxyFailed)) throw error
      }
    } else if (mode === 'strict') throw new Failed(NO_PROXY)
    return ['direct', await connectTo(host, port)]
  }

  /** For whoever else on this phone needs a relay: the same ways, the same rules. */
  dial = async (relay: NativeTarget): Promise<RelaySocket> => relaySocket((await this.#connect(relay))[1], relay)

  #noteProxy(up: boolean): void {
    if (this.#proxyUp === up) return
    this.#proxyUp = up
    this.#tellPolicy()
  }

  async #open(id: number, target: NativeTarget): Promise<void> {
    const stream: Stream = { credit: WINDOW, waiting: [] }
    this.#streams.set(id, stream)
    const isOurs = (): boolean => this.#streams.get(id) === stream
    const fail = (cls: number): void => {
      if (!isOurs()) return
      this.#streams.delete(id)
      this.#failed = { count: this.#failed.count + 1, last: cls }
      this.#tell(ERR, id, Uint8Array.of(cls))
    }
    try {
      const [way, connection] = await this.#connect(target)
      if (!isOurs()) return void connection.destroy()
      // The overlay is sealed by itself: relays of this machine speak no TLS on top.
      const socket = await relaySocket(connection, target)
      socket.onopen = () => {
        if (!isOurs()) return socket.close()
        Object.assign(stream, { socket, way })
        this.#tell(OPENED, id, Uint8Array.of(WAYS.indexOf(way)))
      }
      socket.onmessage = ({ data }) => {
        stream.waiting.push(new Uint8Array(data))
        if (isOurs()) this.#deliver(id)
      }
      socket.onerror = () => fail(UNREACHABLE)
      socket.onclose = () => {
        if (!stream.socket) return fail(UNREACHABLE)
        if (!isOurs()) return
        this.#streams.delete(id)
        this.#tell(CLOSED, id, Uint8Array.of(1000 & 0xff, 1000 >> 8))
      }
    } catch (error) {
      fail(classOf(error))
    }
  }

  #deliver(id: number): void {
    const stream = this.#streams.get(id)
    while (stream && stream.credit > 0 && stream.waiting.length) {
      stream.credit--
      this.#tell(MSG, id, stream.waiting.shift()!)
    }
  }

  #drop(id: number): void {
    const stream = this.#streams.get(id)
    this.#streams.delete(id)
    stream?.socket?.close()
  }

  // ── Requests ───────────────────────────────────────────────────────────────────────────────────────────────────

  async #answer(type: number, request: Uint8Array, body: Uint8Array): Promise<void> {
    let ok = 1
    let answer: unknown
    try {
      answer = type in UPDATES ? UPDATES[type]!(this.updater!, Buffer.from(body)) : await this.#result(type, dec(body))
    } catch (error) {
      ok = 0
      answer = { error: (error as Error).message }
    }
    this.#tell(RESULT, 0, gConcat(request, Uint8Array.of(ok), answer instanceof Uint8Array ? answer : enc(JSON.stringify(answer))))
  }

  async #result(type: number, body: string): Promise<unknown> {
    switch (type) {
      case SECRET: return this.policy.try(body) ?? {}
      case GETCFG: return this.policy.view
      case SETCFG: return this.#set(JSON.parse(body) as Wish)
      case PROBE: return this.#probe(JSON.parse(body) as { host: string; port: number; proxy: ProxyRecord })
      case FETCH: return this.#fetch(body)
      case STATUS: return this.#status()
      default: throw new Error('engine: unknown request')
    }
  }

  #set(wish: Wish): object {
    const before = this.policy.config
    this.policy.set(wish)
    if (wish.proxy) this.#proxyUp = undefined
    // What was opened under another policy may have left by a way that is closed now.
    if (JSON.stringify(before) !== JSON.stringify(this.policy.config)) {
      for (const id of [...this.#streams.keys()]) {
        this.#drop(id)
        this.#tell(ERR, id, Uint8Array.of(BARRED))
      }
    }
    this.#tellPolicy()
    return this.policy.view
  }

  /** Leaves the proxy in use alone. Relays of this machine speak no TLS: to reach them is enough. */
  async #probe({ host, port, proxy }: { host: string; port: number; proxy: ProxyRecord }): Promise<object> {
    const start = performance.now()
    const upstream = this.policy.candidate(proxy)
    if (!upstream) throw new Error('invalid: type')
    try {
      const socket = await (host ? tunnel(upstream, host, port) : connectTo(upstream.host, upstream.port))
      socket.destroy()
    } catch (error) {
      const isProxy = error instanceof ProxyFailed || !host
      return { ok: false, stage: isProxy ? 'proxy' : 'relay', errClass: isProxy ? NO_PROXY : UNREACHABLE }
    }
    this.policy.reached(proxy)
    return { ok: true, ms: performance.now() - start, via: WAYS.indexOf(upstream.type) }
  }

  /** Under the same rules as a relay's line. */
  async #fetch(url: string): Promise<Uint8Array> {
    if (new URL(url).protocol !== 'https:') throw new Error('not over TLS')
    const { mode, proxy, yggOnly } = this.policy.config
    if (yggOnly || mode === 'strict' || proxy.type !== 'none') throw new Error('denied')
    const response = await fetch(url, { signal: AbortSignal.timeout(FETCH_MS) })
    if (!response.ok) throw new Error('refused')
    return new Uint8Array(await response.arrayBuffer())
  }

  #status(): object {
    const { mode, proxy, yggEnabled } = this.policy.config
    const ways = [...this.#streams.values()].map(({ way }) => way)
    const direct = ways.filter((way) => way === 'direct').length
    const ygg = ways.filter((way) => way === 'mesh').length
    return {
      mode, proxyType: proxy.type, ...(this.#proxyUp !== undefined && { proxyUp: this.#proxyUp }), yggEnabled,
      engine: { ygg: { up: yggEnabled && this.overlay.size > 0, peers: this.overlay.size }, streams: { ygg, direct, proxy: ways.filter(Boolean).length - ygg - direct } },
      ...(this.#failed.count && { err: this.#failed.count, lastErrClass: this.#failed.last }), diag: true,
    }
  }
}
