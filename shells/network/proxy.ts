/** A proxy that speaks SOCKS5 and HTTP CONNECT on one port of this machine. It resolves the names that it is given itself. */
import { createServer, type AddressInfo, type Server, type Socket } from 'node:net'
import { connectTo, Unreached } from './dial.ts'
import { take, takeAddress, takeHead } from './handshake.ts'

export interface Asked {
  host: string
  port: number
  byName: boolean
}
export interface ProxyOptions {
  port?: number
  /** Who may use it; without one, everybody. */
  login?: { user: string; password: string }
  /** The way onwards. Raises where there is none. */
  connect?(asked: Asked): Promise<Socket>
}
interface Dialect {
  accept(): void
  refuse(error: unknown): void
}

const OK = 0
const REFUSED = 2
const UNREACHABLE = 4

export class Proxy {
  /** What it was asked for, in order. */
  readonly asked: Asked[] = []
  /** Local ports of its own connections onwards: whoever is called from another one was not called through here. */
  readonly ports = new Set<number>()
  readonly #open = new Set<Socket>()

  private constructor(private readonly server: Server, private readonly options: ProxyOptions) {}

  static async start(options: ProxyOptions = {}): Promise<Proxy> {
    const server = createServer()
    const proxy = new Proxy(server, options)
    server.on('connection', (client) => void proxy.#serve(client).catch(() => client.destroy()))
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(options.port ?? 0, '127.0.0.1', resolve)
    })
    return proxy
  }

  get port(): number {
    return (this.server.address() as AddressInfo).port
  }

  /** At once, with every connection that goes through it. */
  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.server.close(resolve))
    for (const socket of this.#open) socket.destroy()
    await closed
  }

  #hold(socket: Socket): void {
    this.#open.add(socket)
    socket.on('error', () => {})
    socket.once('close', () => this.#open.delete(socket))
  }

  async #serve(client: Socket): Promise<void> {
    this.#hold(client)
    const [first] = await take(client, 1)
    const [asked, dialect] = first === 5 ? await this.#socks(client) : await this.#http(client, first!)
    this.asked.push(asked)
    let onwards: Socket
    try {
      onwards = await (this.options.connect ?? (({ host, port }) => connectTo(host, port)))(asked)
    } catch (error) {
      return dialect.refuse(error)
    }
    this.#hold(onwards)
    if (onwards.localPort) this.ports.add(onwards.localPort)
    dialect.accept()
    client.pipe(onwards).pipe(client)
    client.once('close', () => onwards.destroy())
    onwards.once('close', () => client.destroy())
  }

  async #socks(client: Socket): Promise<[Asked, Dialect]> {
    const { login } = this.options
    const methods = await take(client, (await take(client, 1))[0]!)
    const method = login ? 2 : 0
    if (!methods.includes(method)) {
      client.end(Buffer.of(5, 0xff))
      throw new Error('no method in common')
    }
    client.write(Buffer.of(5, method))
    if (login) {
      await take(client, 1)
      const user = (await take(client, (await take(client, 1))[0]!)).toString()
      const password = (await take(client, (await take(client, 1))[0]!)).toString()
      const known = user === login.user && password === login.password
      client.write(Buffer.of(1, known ? 0 : 1))
      if (!known) throw new Error('unknown login')
    }
    const [, command] = await take(client, 3)
    const asked = await takeAddress(client)
    const answer = (code: number): Buffer => Buffer.of(5, code, 0, 1, 0, 0, 0, 0, 0, 0)
    if (command !== 1) {
      client.end(answer(7))
      throw new Error('only connections')
    }
    return [asked, {
      accept: () => void client.write(answer(OK)),
      refuse: (error) => void client.end(answer(error instanceof Unreached ? UNREACHABLE : REFUSED)),
    }]
  }

  async #http(client: Socket, first: number): Promise<[Asked, Dialect]> {
    const head = String.fromCharCode(first) + (await takeHead(client))
    const [, host = '', port] = /^CONNECT \[?([^\]\s]+?)\]?:(\d+) HTTP\/1\.[01]\r\n/.exec(head) ?? []
    const say = (line: string): string => `HTTP/1.1 ${line}\r\nContent-Length: 0\r\n\r\n`
    const { login } = this.options
    const known = !login || head.includes(`\r\nProxy-Authorization: Basic ${Buffer.from(`${login.user}:${login.password}`).toString('base64')}\r\n`)
    if (!port || !known) {
      client.end(say(known ? '405 Only CONNECT' : '407 Proxy Authentication Required'))
      throw new Error('refused')
    }
    return [{ host, port: Number(port), byName: !/^[\d.]+$|:/.test(host) }, {
      accept: () => void client.write('HTTP/1.1 200 OK\r\n\r\n'),
      refuse: (error) => void client.end(say(error instanceof Unreached ? '504 Unreachable' : '403 Refused')),
    }]
  }
}
