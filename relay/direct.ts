/** A way into a relay of the same process, without a network: simulations play days in seconds through it. */

/**
 * One connection as an object that takes and gives whole messages. It has the shape of a WebSocket, so a relay channel
 * can hold either. Messages arrive in later microtasks, never inside `send`.
 */
export interface RelaySocket {
  binaryType: 'arraybuffer'
  /** 0 connecting, 1 open, 2 closing, 3 closed: the numbers of a WebSocket. */
  readonly readyState: number
  onopen: (() => void) | null
  onmessage: ((event: { data: ArrayBuffer }) => void) | null
  onerror: (() => void) | null
  onclose: ((event: { code: number; reason: string; wasClean: boolean }) => void) | null
  send(message: Uint8Array | ArrayBuffer): void
  close(): void
}
