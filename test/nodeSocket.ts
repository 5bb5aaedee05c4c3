/** The client's WebSocket where no browser gives one: `plugWorld({ webSocket: nodeSocket })`, in Node against real relays. */
import type { WebSocket } from 'ws'
import { dial } from '../relay/caller.ts'
import type { RelaySocket } from '../src/net/index.ts'

export function nodeSocket(address: string): RelaySocket {
  const socket = dial(address)
  // Closed while it was connecting, it reports an error; the channel has long turned away and listens no more.
  ;(socket as unknown as WebSocket).on('error', () => {})
  return socket
}
