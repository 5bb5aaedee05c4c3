/** The client's WebSocket where no browser gives one: for logic that runs in Node against real relays. */
import { WebSocket } from 'ws'
import type { RelaySocket } from '../src/net/index.ts'

/** Hand it to `plugWorld({ webSocket: nodeSocket })`. Names under localhost lead here, as they do in a browser. */
export function nodeSocket(address: string): RelaySocket {
  const socket = new WebSocket(address, { lookup: here, perMessageDeflate: false })
  socket.binaryType = 'arraybuffer'
  // A socket closed while it was connecting reports it; the channel has long turned away.
  socket.on('error', () => {})
  return socket as unknown as RelaySocket
}

type Found = (error: null, address: string | { address: string; family: number }[], family?: number) => void

function here(_host: string, options: { all?: boolean }, found: Found): void {
  if (options.all) found(null, [{ address: '127.0.0.1', family: 4 }])
  else found(null, '127.0.0.1', 4)
}
