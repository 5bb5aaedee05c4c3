/**
 * One bridge carries everything between the page and the network engine of the phone: a stream for each relay, requests with
 * their answers, and what the engine tells by itself. The engine outlives the page, and hears of a new one by its greeting.
 */
import { b64dec, b64enc } from '../../base/base64.ts'
import { dec, enc, gConcat, readU32le, u32le } from '../../base/bytes.ts'
import { netLogPush } from '../../transport/index.ts'

/** The window's object of the shell. */
export interface Bridge {
  postMessage(message: string | ArrayBuffer): void
  onmessage: ((event: { data: string | ArrayBuffer }) => void) | null
}
const bridgeOf = (): Bridge | undefined => (globalThis as { zelnaNative?: Bridge }).zelnaNative

/** False: relays are reached by the page's own sockets. */
export const nativeTransport = (): boolean =>
  !!bridgeOf()?.postMessage && (globalThis as { ZELNA_NATIVE_TRANSPORT?: unknown }).ZELNA_NATIVE_TRANSPORT !== '0'

export const NT = {
  OPEN: 0x01, SEND: 0x02, CLOSE: 0x03, CREDIT: 0x04, HELLO: 0x05,
  CONFIG_SECRET: 0x06, GETCFG: 0x07, SETCFG: 0x08, PROBE: 0x09, FETCH: 0x0a, STATUS: 0x0b,
  OPENED: 0x81, MSG: 0x82, CLOSED: 0x83, ERR: 0x84, READY: 0x85, POLICY: 0x86, RESULT: 0x87,
} as const
const NT_VER = 1
export const NT_CAP_EPH = 0x08
export const NT_CAP_YGG = 0x01
const NT_CAP_DIAG = 0x20
const POLICY_MODES = ['?', 'standard', 'strict', 'any']
const NT_REQ_TIMEOUT = 20_000

/** Type, stream, payload. */
export const frameOf = (type: number, stream: number, payload: Uint8Array): Uint8Array => gConcat(Uint8Array.of(type), u32le(stream), payload)

export type Result = { ok: true; bytes: Uint8Array } | { ok: false; error: string }
export interface Stream {
  take(type: number, payload: Uint8Array): void
}
export interface Policy {
  /** 1 standard, 2 only through the proxy, 3 any way out. */
  mode: number
  flags: number
  diag: boolean
}

/** The next free number; 0 is never one. */
class Ids<T> {
  readonly held = new Map<number, T>()
  next = 1
  take(owner: T): number {
    for (;;) {
      const id = this.next % 2 ** 32 || 1
      this.next = id + 1
      if (this.held.has(id)) continue
      this.held.set(id, owner)
      return id
    }
  }
}

class NativeLink {
  bound = false
  ready = false
  caps = 0
  policy: Policy | undefined
  /** The first greeting of the engine. */
  onReady = (): void => {}
  /** Called with every policy that the engine tells. */
  onPolicy = (): void => {}
  readonly #streams = new Ids<Stream>()
  readonly #requests = new Ids<(result: Result) => void>()
  #text = false
  #pending: Uint8Array[] = []

  sent = 0
  received = 0
  /** For whoever looks inside. */
  get figures() {
    const { bound, ready, caps, policy, sent, received: recv } = this
    return { bound, ready, b64: this.#text, caps, pending: this.#pending.length, socks: this.#streams.held.size, next: this.#streams.next, sent, recv, policy: policy ? { ...policy } : null }
  }

  bind(): void {
    const bridge = bridgeOf()
    if (this.bound || !bridge || !nativeTransport()) return
    this.bound = true
    this.#text = (globalThis as { __zelnaNativeMode?: unknown }).__zelnaNativeMode === 'b64'
    bridge.onmessage = ({ data }) => {
      try {
        this.#take(data)
      } catch {
        // One bad frame must not end the link.
      }
    }
    // Always as text: no side knows the other yet. The engine ends all streams of the page before.
    bridge.postMessage(b64enc(frameOf(NT.HELLO, 0, Uint8Array.of(NT_VER))))
  }

  open(stream: Stream): number {
    this.bind()
    return this.#streams.take(stream)
  }
  release(id: number): void {
    this.#streams.held.delete(id)
  }

  send(type: number, stream: number, payload: Uint8Array): void {
    const frame = frameOf(type, stream, payload)
    if (this.ready) this.#post(frame)
    else this.#pending.push(frame)
  }

  /** Never fails. The wait for a greeting counts against the time. */
  request(type: number, body: string | Uint8Array = '', ms = NT_REQ_TIMEOUT): Promise<Result> {
    if (!nativeTransport()) return Promise.resolve({ ok: false, error: 'native unavailable' })
    this.bind()
    return new Promise((resolve) => {
      const settle = (result: Result): void => {
        clearTimeout(timer)
        this.#requests.held.delete(id)
        resolve(result)
      }
      const id = this.#requests.take(settle)
      const timer = setTimeout(() => settle({ ok: false, error: 'timeout' }), ms)
      this.send(type, 0, gConcat(u32le(id), typeof body === 'string' ? enc(body) : body))
    })
  }

  #post(frame: Uint8Array): void {
    this.sent++
    try {
      bridgeOf()!.postMessage(this.#text ? b64enc(frame) : (frame.slice().buffer as ArrayBuffer))
    } catch {
      // Lost: its owner has a time-out.
    }
  }

  #take(data: string | ArrayBuffer): void {
    const isText = typeof data === 'string'
    const frame = isText ? b64dec(data) : new Uint8Array(data)
    if (frame.length < 5) return
    this.received++
    const type = frame[0]
    const payload = frame.slice(5)
    if (type === NT.READY) {
      this.#text = isText
      this.caps = payload[1] ?? 0
      if (this.policy) this.policy.diag = this.diag
      const isFirst = !this.ready
      this.ready = true
      netLogPush('ready', `caps 0x${this.caps.toString(16)}${isText ? ' b64' : ''}`)
      for (const waiting of this.#pending.splice(0)) this.#post(waiting)
      if (isFirst) this.onReady()
    } else if (type === NT.POLICY) {
      const [mode = 0, flags = 0] = payload
      this.policy = { mode, flags, diag: this.diag }
      netLogPush('policy', `${POLICY_MODES[mode] ?? mode} · ygg ${flags & 4 ? 'on' : 'off'} · proxy ${!(flags & 1) ? 'none' : flags & 2 ? 'up' : 'down'}`)
      if (this.ready) this.caps = flags & 4 ? this.caps | NT_CAP_YGG : this.caps & ~NT_CAP_YGG
      this.onPolicy()
    } else if (type === NT.RESULT) {
      if (payload.length >= 5) this.#requests.held.get(readU32le(payload))?.(answerOf(payload[4]!, payload.slice(5)))
    } else {
      this.#streams.held.get(readU32le(frame, 1))?.take(type!, payload)
    }
  }

  get diag(): boolean {
    return (this.caps & NT_CAP_DIAG) !== 0
  }
}

function answerOf(ok: number, bytes: Uint8Array): Result {
  if (ok === 1) return { ok: true, bytes }
  try {
    return { ok: false, error: String((JSON.parse(dec(bytes)) as { error?: unknown }).error ?? 'error') }
  } catch {
    return { ok: false, error: 'error' }
  }
}

export const link = new NativeLink()
