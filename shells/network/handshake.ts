/** Reading a handshake off a socket piece by piece; whatever follows it stays there for who takes over. */
import { once } from 'node:events'
import type { Socket } from 'node:net'

const PATIENCE_MS = 10_000
const HEAD_MAX = 8192

export async function take(socket: Socket, count: number): Promise<Buffer> {
  const signal = AbortSignal.timeout(PATIENCE_MS)
  for (;;) {
    const bytes = socket.read(count) as Buffer | null
    if (bytes?.length === count) return bytes
    if (bytes || socket.destroyed || socket.readableEnded) throw new Error('the other side hung up')
    await Promise.race([once(socket, 'readable', { signal }), once(socket, 'close', { signal })])
  }
}

/** Up to the empty line that ends the head of a request or an answer. */
export async function takeHead(socket: Socket): Promise<string> {
  let head = ''
  while (!head.endsWith('\r\n\r\n')) {
    if (head.length > HEAD_MAX) throw new Error('no head')
    head += (await take(socket, 1)).toString('latin1')
  }
  return head
}

/** Host and port as SOCKS5 writes them: names stay names. */
export function writeAddress(host: string, port: number): Buffer {
  const name = Buffer.from(host)
  return Buffer.concat([Buffer.of(3, name.length), name, Buffer.of(port >> 8, port & 0xff)])
}

export async function takeAddress(socket: Socket): Promise<{ host: string; port: number; byName: boolean }> {
  const [kind] = await take(socket, 1)
  let host: string
  if (kind === 1) host = [...(await take(socket, 4))].join('.')
  else if (kind === 3) host = (await take(socket, (await take(socket, 1))[0]!)).toString()
  else if (kind === 4) host = (await take(socket, 16)).toString('hex').replace(/(.{4})(?=.)/g, '$1:')
  else throw new Error('no address')
  return { host, port: (await take(socket, 2)).readUInt16BE(), byName: kind === 3 }
}
