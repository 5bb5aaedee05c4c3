/** For tests: a clock that moves when told, and a relay whose every message the test holds in its hand. */
import { hex, u32le } from '../base/bytes.ts'
import { acceptNoise, type NoiseChannel } from '../core/index.ts'
import type { RelaySocket } from './types.ts'
import { plugWorld, type World } from './world.ts'

interface Due {
  at: number
  run(): void
}

/** Time stands still between calls of `pass`. */
export class HandClock {
  now = 1_700_000_000_000
  /** How what a timer started comes to rest. */
  rest = settle
  #due = new Set<Due>()

  /** What of the world follows this clock. */
  readonly world: Partial<World> = {
    now: () => this.now,
    monotonic: () => this.now,
    after: (ms, run) => {
      const due = { at: this.now + ms, run }
      this.#due.add(due)
      return due
    },
    cancel: (due) => void this.#due.delete(due as Due),
    random: () => 0,
  }

  /** Timers still armed: what a client left behind. */
  get armed(): number {
    return this.#due.size
  }

  /** Runs every timer in its order, and lets what it started come to rest before the next. */
  async pass(ms: number): Promise<void> {
    const end = this.now + ms
    await this.rest()
    for (;;) {
      const next = [...this.#due].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0]
      if (!next) break
      this.#due.delete(next)
      this.now = Math.max(this.now, next.at)
      next.run()
      await this.rest()
    }
    this.now = end
  }
}

/** Until nothing more happens without the clock. */
export async function settle(): Promise<void> {
  for (let turn = 0; turn < 4; turn++) await new Promise((resolve) => setImmediate(resolve))
}

/** One end of a socket; the other is `RelayInHand`. */
export class HandSocket implements RelaySocket {
  readyState = 0
  onopen: RelaySocket['onopen'] = null
  onmessage: RelaySocket['onmessage'] = null
  onerror: RelaySocket['onerror'] = null
  onclose: RelaySocket['onclose'] = null
  readonly #relay: RelayInHand
  #channel: NoiseChannel | undefined

  constructor(relay: RelayInHand) {
    this.#relay = relay
    relay.sockets.push(this)
    if (relay.opens) queueMicrotask(() => this.open())
  }

  open(): void {
    if (this.readyState !== 0) return
    this.readyState = 1
    ;(this.onopen as (() => void) | null)?.()
  }

  send(bytes: Uint8Array): void {
    if (this.#channel) {
      const plain = this.#channel.decrypt(bytes)
      this.#relay.heard.push({ size: plain.length, tag: plain[4]!, frame: plain, socket: this })
      const answer = this.#relay.answer?.(plain.subarray(4), plain)
      if (answer) queueMicrotask(() => this.reply(plain, answer))
      return
    }
    if (!this.#relay.greets) return
    try {
      const accepted = acceptNoise(this.#relay.keys, bytes)
      this.#channel = accepted.channel
      queueMicrotask(() => this.deliver(accepted.answer))
    } catch {
      queueMicrotask(() => this.end())
    }
  }

  /** Answers the request frame with its own id. */
  reply(request: Uint8Array, body: Uint8Array): void {
    this.say(new DataView(request.buffer, request.byteOffset).getUint32(0, true), body)
  }

  /** A sealed message under any id: 0 is a push. */
  say(id: number, body: Uint8Array): void {
    const plain = new Uint8Array(4 + body.length)
    plain.set(u32le(id))
    plain.set(body, 4)
    this.deliver(this.#channel!.encrypt(plain))
  }

  deliver(bytes: Uint8Array): void {
    if (this.readyState === 1) this.onmessage?.({ data: bytes.slice().buffer as ArrayBuffer })
  }

  close(): void {
    if (this.readyState < 2) this.end(1000)
  }

  /** The line ends, from whichever side. */
  end(code = 1006): void {
    if (this.readyState > 1) return
    this.readyState = 2
    queueMicrotask(() => {
      this.readyState = 3
      this.onclose?.({ code, reason: '', wasClean: code === 1000 })
    })
  }
}

export interface Heard {
  /** Padded length of the plaintext. */
  size: number
  tag: number
  frame: Uint8Array
  socket: HandSocket
}

export class RelayInHand {
  readonly keys: { secret: Uint8Array; publicKey: Uint8Array }
  readonly sockets: HandSocket[] = []
  readonly heard: Heard[] = []
  /** Sockets open by themselves, and handshakes are answered. */
  opens = true
  greets = true
  /** The body of the reply, or nothing for silence. */
  answer: ((request: Uint8Array, frame: Uint8Array) => Uint8Array | undefined) | undefined

  constructor(keys: { secret: Uint8Array; publicKey: Uint8Array }) {
    this.keys = keys
  }

  get key(): string {
    return hex(this.keys.publicKey)
  }

  get socket(): HandSocket {
    return this.sockets.at(-1)!
  }
}

/** Sockets by the beginning of their address. */
export function plugRelays(clock: HandClock, relays: Record<string, () => RelaySocket>): () => void {
  return plugWorld({
    ...clock.world,
    webSocket(address) {
      const found = Object.entries(relays).find(([url]) => address.startsWith(url))
      if (!found) throw new Error('no relay at this address')
      return found[1]()
    },
  })
}
