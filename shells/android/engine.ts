/**
 * The phone's network engine: it dials relays for the page and hands their messages over, no more than the page has asked for.
 * Here it knows one way out, the direct one.
 */
import { dial } from '../../relay/links/line.ts'
import type { RelaySocket } from '../../relay/direct.ts'
import { dec, enc, gConcat, readU32le, u32le } from '../../src/base/bytes.ts'
import type { NativeTarget } from '../../src/net/types.ts'

const WINDOW = 64
const DIRECT = 2
const UNREACHABLE = 9
const FETCH_MS = 30_000
/** Names of the frames that it takes and sends. */
const [OPEN, SEND, CLOSE, CREDIT, HELLO, FETCH] = [0x01, 0x02, 0x03, 0x04, 0x05, 0x0a]
const [OPENED, MSG, CLOSED, ERR, READY, POLICY, RESULT] = [0x81, 0x82, 0x83, 0x84, 0x85, 0x86, 0x87]
/** It allows relays on this very machine, without TLS. */
const CAPS = 0x20

interface Stream {
  socket: RelaySocket
  credit: number
  waiting: Uint8Array[]
  opened: boolean
}

export class Engine {
  /** To the page, as text. */
  send: (frame: string) => void = () => {}
  /** What it dialled, in order. */
  readonly dialled: string[] = []
  readonly #streams = new Map<number, Stream>()

  take(text: string): void {
    const frame = new Uint8Array(Buffer.from(text, 'base64'))
    const id = readU32le(frame, 1)
    const payload = frame.slice(5)
    const stream = this.#streams.get(id)
    switch (frame[0]) {
      case HELLO:
        // Another page: nothing of the one before goes on.
        for (const key of [...this.#streams.keys()]) this.#drop(key)
        this.#tell(READY, 0, Uint8Array.of(1, CAPS))
        return this.#tell(POLICY, 0, Uint8Array.of(3, 0))
      case OPEN: return this.#open(id, JSON.parse(dec(payload)) as NativeTarget)
      case SEND: return void (stream?.opened && stream.socket.send(payload))
      case CREDIT:
        if (stream) stream.credit += readU32le(payload)
        return this.#deliver(id)
      case CLOSE:
        this.#drop(id)
        return this.#tell(CLOSED, id, payload.slice(0, 2))
      case FETCH: return void this.#fetch(payload.slice(0, 4), dec(payload.subarray(4)))
      // Everything else needs settings that this engine doesn't have.
      default: return this.#tell(RESULT, 0, gConcat(payload.slice(0, 4), Uint8Array.of(0), enc('{"error":"engine"}')))
    }
  }

  stop(): void {
    for (const id of [...this.#streams.keys()]) this.#drop(id)
  }

  #tell(type: number, id: number, payload: Uint8Array): void {
    this.send(Buffer.from(gConcat(Uint8Array.of(type), u32le(id), payload)).toString('base64'))
  }

  #open(id: number, { kind, host, port, path }: NativeTarget): void {
    const address = `${kind}://${host.includes(':') ? `[${host}]` : host}:${port}${path}`
    this.dialled.push(address)
    const fail = (): void => {
      if (!this.#streams.delete(id)) return
      this.#tell(ERR, id, Uint8Array.of(UNREACHABLE))
    }
    let socket: RelaySocket
    try {
      socket = dial(address)
    } catch {
      return this.#tell(ERR, id, Uint8Array.of(UNREACHABLE))
    }
    const stream: Stream = { socket, credit: WINDOW, waiting: [], opened: false }
    this.#streams.set(id, stream)
    socket.onopen = () => {
      stream.opened = true
      if (this.#streams.get(id) === stream) this.#tell(OPENED, id, Uint8Array.of(DIRECT))
    }
    socket.onmessage = ({ data }) => {
      stream.waiting.push(new Uint8Array(data))
      if (this.#streams.get(id) === stream) this.#deliver(id)
    }
    socket.onerror = fail
    socket.onclose = () => {
      if (this.#streams.get(id) !== stream) return
      if (!stream.opened) return fail()
      this.#streams.delete(id)
      this.#tell(CLOSED, id, Uint8Array.of(1000 & 0xff, 1000 >> 8))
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
    stream?.socket.close()
  }

  async #fetch(request: Uint8Array, url: string): Promise<void> {
    const answer = (ok: number, bytes: Uint8Array): void => this.#tell(RESULT, 0, gConcat(request, Uint8Array.of(ok), bytes))
    try {
      if (new URL(url).protocol !== 'https:') throw new Error('not over TLS')
      const response = await fetch(url, { signal: AbortSignal.timeout(FETCH_MS) })
      if (!response.ok) throw new Error('refused')
      answer(1, new Uint8Array(await response.arrayBuffer()))
    } catch {
      answer(0, enc('{"error":"fetch"}'))
    }
  }
}
