import type { Limits } from './config.ts'
import type { RelaySocket } from './direct.ts'

export interface RelayOptions {
  /** Folder of the key and the store. Without one the relay uses a temporary folder and removes it when it stops. */
  data?: string
  /** Port to listen on; a free one when missing. `false` opens no port at all: only `connect` leads in. */
  port?: number | false
  /** Host that clients are told in `line`, or a whole `wss://host` when a proxy stands in front. Default: 127.0.0.1. */
  name?: string
  /** The relay's clock in ms. Expiry, dates and day counts follow it, so a simulation can play days. */
  clock?: () => number
  /** Random bytes, for simulations that must repeat. */
  random?: (length: number) => Uint8Array
  limits?: Partial<Limits>
}

export interface Relay {
  /** What a client needs to know of this relay: `ws://host:port?key=<64 hex digits>`. */
  readonly line: string
  readonly port: number
  /** A connection without a socket, in the shape of a WebSocket. */
  connect(): RelaySocket
  /** Runs what is otherwise done every few minutes (expiry above all), by the relay's clock. */
  upkeep(): Promise<void>
  /** Ends every connection, finishes what was promised and closes the store. The same `data` can be started again. */
  stop(): Promise<void>
}

export async function startRelay(_options: RelayOptions = {}): Promise<Relay> {
  throw new Error('not built yet')
}
