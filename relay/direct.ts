/** A way into a relay of the same process, without a network: simulations play days in seconds through it. */
import { Connection, type House, type Road } from './connection.ts'

/**
 * One connection as an object that takes and gives whole messages. It has the shape of a WebSocket, so a relay channel
 * can hold either. Everything arrives in later microtasks, never inside a call.
 */
export interface RelaySocket {
  binaryType: 'arraybuffer'
  /** 0 connecting, 1 open, 2 closing, 3 closed: the numbers of a WebSocket. */
  readonly readyState: number
  onopen: (() => void) | null
  onmessage: ((event: { data: ArrayBuffer }) => void) | null
  onerror: ((event?: object) => void) | null
  onclose: ((event: { code: number; reason: string; wasClean: boolean }) => void) | null
  send(message: Uint8Array | ArrayBuffer): void
  close(): void
}

export class DirectSocket implements RelaySocket {
  binaryType = 'arraybuffer' as const
  readyState = 0
  onopen: RelaySocket['onopen'] = null
  onmessage: RelaySocket['onmessage'] = null
  onerror: RelaySocket['onerror'] = null
  onclose: RelaySocket['onclose'] = null
  private readonly connection: Connection

  constructor(house: House, private readonly onGone: (socket: DirectSocket) => void) {
    const road: Road = {
      send: (message) => this.later(() => this.onmessage?.({ data: message.slice().buffer as ArrayBuffer })),
      // Nothing is lost by not holding back: all of it lies in this process anyway.
      pause: () => {},
      resume: () => {},
      close: () => this.over(false),
    }
    this.connection = new Connection(house, road, house.newClient())
    queueMicrotask(() => {
      if (this.readyState) return
      this.readyState = 1
      this.onopen?.()
    })
  }

  send(message: Uint8Array | ArrayBuffer): void {
    if (this.readyState !== 1) return
    const bytes = new Uint8Array(message).slice()
    this.later(() => this.connection.receive(bytes))
  }

  close(): void {
    this.over(true)
    this.connection.end()
  }

  private later(deliver: () => void): void {
    queueMicrotask(() => {
      if (this.readyState === 1) deliver()
    })
  }

  private over(wasClean: boolean): void {
    if (this.readyState > 1) return
    this.readyState = 2
    this.onGone(this)
    queueMicrotask(() => {
      this.readyState = 3
      this.onclose?.({ code: wasClean ? 1000 : 1006, reason: '', wasClean })
    })
  }
}
