/** A door before each relay that makes the way to it longer, as if its line were far away and spoke TLS. */
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import type { RelayHouse } from './world.ts'

export interface Door {
  /** The relay's own line, by this way. */
  line: string
  /** Whoever came this way is in another network now: their connections stay open, and nothing gets through them. */
  strand(): void
  close(): void
}

/** `there`: how long a byte needs for the way there and back, in milliseconds. */
export async function doorTo({ line }: RelayHouse, there: () => number): Promise<Door> {
  const port = Number(/:(\d+)\?/.exec(line)![1])
  const sockets = new Set<Socket>()
  const stranded = new WeakSet<Socket>()
  /** In their order, each after half of the way. `first`: what went to and fro before any byte of ours. */
  const carry = (from: Socket, to: Socket, first = 0): void => {
    let last = Promise.resolve()
    let before = first
    from.on('data', (bytes: Buffer) => {
      const late = new Promise((resolve) => setTimeout(resolve, there() * (0.5 + before)))
      before = 0
      last = last.then(() => late).then(() => void (to.destroyed || stranded.has(to) || to.write(bytes)))
    })
    from.on('close', () => void last.then(() => to.destroy()))
    from.on('error', () => {})
  }
  const server = createServer((caller) => {
    const inside = connect(port, '127.0.0.1')
    for (const socket of [caller, inside]) {
      sockets.add(socket.setNoDelay())
      socket.on('close', () => sockets.delete(socket))
    }
    // A connection and its TLS take two ways more.
    carry(caller, inside, 2)
    carry(inside, caller)
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  return {
    line: line.replace(`:${port}?`, `:${(server.address() as AddressInfo).port}?`),
    strand: () => sockets.forEach((socket) => stranded.add(socket)),
    close() {
      server.close()
      for (const socket of sockets) socket.destroy()
    },
  }
}
