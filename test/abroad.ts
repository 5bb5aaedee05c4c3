/** A page borrows no relay of its own machine: the network's book names them as strangers would call them, and browsers find them here. */

export const called = (host: string): string => host.replace('localhost', 'zelna.net')

/** For `before`. A person's network may let nobody through to some relays: `shut` is a pattern of their addresses. */
export const CALL_HERE = `window.WebSocket = class extends WebSocket {
  constructor(address) {
    const here = String(address).replace(/^wss:\\/\\/(r\\d)\\.zelna\\.net/, 'ws://$1.localhost')
    super(globalThis.shut?.test(here) ? 'ws://localhost:65535' : here)
  }
}`
