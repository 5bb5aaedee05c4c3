/** Connections of a shell's network engine: directly, or through a proxy, which then resolves the name. */
import { once } from 'node:events'
import { request, type IncomingMessage } from 'node:http'
import { connect, type Socket } from 'node:net'
import { connect as secure, type TLSSocket } from 'node:tls'
import { WebSocket } from 'ws'
import type { RelaySocket } from '../../relay/direct.ts'
import { take, takeAddress, takeHead, writeAddress } from './handshake.ts'

const CONNECT_MS = 10_000

/** The proxy itself: it is gone, or it doesn't let this login in. */
export class ProxyFailed extends Error {}
/** What lies behind: the proxy works. */
export class Unreached extends Error {}

export interface Upstream {
  type: 'socks5' | 'http' | 'https'
  host: string
  port: number
  sni?: string
  user?: string
  password?: string
}

/** Names of this machine that only a browser resolves are known here too. */
const known = (host: string): string => (/(^|\.)localhost$/.test(host) ? '127.0.0.1' : host)

export async function connectTo(host: string, port: number): Promise<Socket> {
  const socket = connect({ host: known(host), port })
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(CONNECT_MS) })
  } catch {
    socket.destroy()
    throw new Unreached('no connection')
  }
  return socket
}

async function overTls(socket: Socket, name: string): Promise<TLSSocket> {
  const safe = secure({ socket, ...(name && { servername: name }) })
  await once(safe, 'secureConnect', { signal: AbortSignal.timeout(CONNECT_MS) })
  return safe
}

/** `host` goes to the proxy as it is. */
export async function tunnel(proxy: Upstream, host: string, port: number): Promise<Socket> {
  let socket: Socket | undefined
  try {
    socket = await connectTo(proxy.host, proxy.port)
    if (proxy.type === 'https') socket = await overTls(socket, proxy.sni ?? '')
    const reached = await (proxy.type === 'socks5' ? askSocks : askHttp)(socket, proxy, host, port)
    if (reached) return socket
  } catch {
    socket?.destroy()
    throw new ProxyFailed('the proxy fails')
  }
  socket.destroy()
  throw new Unreached('the proxy reaches nobody there')
}

async function askSocks(socket: Socket, { user, password = '' }: Upstream, host: string, port: number): Promise<boolean> {
  const method = user === undefined ? 0 : 2
  socket.write(Buffer.of(5, 1, method))
  if ((await take(socket, 2))[1] !== method) throw new Error('no method in common')
  if (user !== undefined) {
    const words = [user, password].map((word) => Buffer.from(word))
    socket.write(Buffer.concat([Buffer.of(1), ...words.flatMap((word) => [Buffer.of(word.length), word])]))
    if ((await take(socket, 2))[1] !== 0) throw new Error('unknown login')
  }
  socket.write(Buffer.concat([Buffer.of(5, 1, 0), writeAddress(host, port)]))
  const [, code] = await take(socket, 3)
  await takeAddress(socket)
  // 1 and 2: it doesn't want to; 3 to 6: it can't reach them.
  if (code === 1 || code === 2 || code! > 6) throw new Error('refused')
  return code === 0
}

async function askHttp(socket: Socket, { user, password = '' }: Upstream, host: string, port: number): Promise<boolean> {
  const to = `${host.includes(':') ? `[${host}]` : host}:${port}`
  const login = user === undefined ? '' : `Proxy-Authorization: Basic ${Buffer.from(`${user}:${password}`).toString('base64')}\r\n`
  socket.write(`CONNECT ${to} HTTP/1.1\r\nHost: ${to}\r\n${login}\r\n`)
  const code = Number(/^HTTP\/1\.[01] (\d{3})/.exec(await takeHead(socket))?.[1])
  if (code === 200) return true
  if (code === 502 || code === 504) return false
  throw new Error('refused')
}

/** A file of a site over a connection that stands. */
export async function fetchOver(connection: Socket, url: URL): Promise<Buffer> {
  const stream = url.protocol === 'https:' ? await overTls(connection, url.hostname) : connection
  const asked = request({ path: url.pathname, headers: { host: url.host }, createConnection: () => stream, signal: AbortSignal.timeout(CONNECT_MS) })
  // A site that breaks off in the middle of its answer must not end the shell.
  asked.on('error', () => {})
  const [answer] = (await once(asked.end(), 'response')) as [IncomingMessage]
  if (answer.statusCode !== 200) throw new Error('refused')
  return Buffer.concat(await answer.toArray())
}

/** A relay's socket over a connection that stands. */
export async function relaySocket(connection: Socket, { kind, host, port, path, sni }: { kind: string; host: string; port: number; path: string; sni: string }): Promise<RelaySocket> {
  const stream = kind === 'wss' ? await overTls(connection, sni) : connection
  const name = host.includes(':') ? `[${host}]` : host
  const socket = new WebSocket(`ws://${name}:${port}${path}`, { perMessageDeflate: false, createConnection: () => stream })
  socket.binaryType = 'arraybuffer'
  // Who has given it up meanwhile listens no more.
  socket.on('error', () => {})
  return socket as unknown as RelaySocket
}
