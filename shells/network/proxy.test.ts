import { createServer as createSite } from 'node:http'
import { createServer, type AddressInfo, type Server } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { DeskEngine } from '../desktop/engine.ts'
import { ProxyFailed, tunnel, Unreached, type Upstream } from './dial.ts'
import { Proxy } from './proxy.ts'

const LOGIN = { user: 'анна', password: 'tayna:9' }
let echo: Server
let to: number
let open: Proxy
let guarded: Proxy
beforeAll(async () => {
  echo = createServer((socket) => socket.pipe(socket))
  await new Promise<void>((resolve) => void echo.listen(0, '127.0.0.1', resolve))
  to = (echo.address() as AddressInfo).port
  open = await Proxy.start()
  guarded = await Proxy.start({ login: LOGIN })
})
afterAll(async () => {
  await Promise.all([open.stop(), guarded.stop()])
  echo.close()
})

const via = (type: Upstream['type'], proxy: Proxy, login = {}): Upstream => ({ type, host: '127.0.0.1', port: proxy.port, ...login })

test.each(['socks5', 'http'] as const)('%s carries bytes to a name that only the proxy resolves, for those who may use it', async (type) => {
  for (const [proxy, login] of [[open, {}], [guarded, LOGIN]] as const) {
    const socket = await tunnel(via(type, proxy, login), 'r1.localhost', to)
    socket.write('Привет')
    expect(String(await new Promise((resolve) => socket.once('data', resolve)))).toBe('Привет')
    expect(proxy.asked.at(-1)).toEqual({ host: 'r1.localhost', port: to, byName: true })
    socket.destroy()
  }
  await expect(tunnel(via(type, guarded), 'r1.localhost', to)).rejects.toThrow(ProxyFailed)
  await expect(tunnel(via(type, guarded, { ...LOGIN, password: 'x' }), 'r1.localhost', to)).rejects.toThrow(ProxyFailed)
  // The proxy works, and nobody is there.
  await expect(tunnel(via(type, open), '127.0.0.1', 1)).rejects.toThrow(Unreached)
  await expect(tunnel({ type, host: '127.0.0.1', port: 1 }, '127.0.0.1', to)).rejects.toThrow(ProxyFailed)
})

test('a desktop with a proxy looks at the site through it as well, and not at all when the proxy is gone', async () => {
  const site = createSite((_asked, answer) => void answer.end('{}'))
  await new Promise<void>((resolve) => void site.listen(0, '127.0.0.1', resolve))
  const address = `http://site.localhost:${(site.address() as AddressInfo).port}/release.json`
  const proxy = await Proxy.start()
  const engine = new DeskEngine()
  const uri = `socks5://127.0.0.1:${proxy.port}`
  await engine.methods['zelna_net_config']!({ spec: JSON.stringify({ enabled: true, entries: [{ type: 'socks5', uri }] }) } as never)
  expect([String(await engine.fetch(address)), proxy.asked.map(({ host }) => host)]).toEqual(['{}', ['site.localhost']])
  await proxy.stop()
  await expect(engine.fetch(address)).rejects.toThrow(ProxyFailed)
  site.close()
})

test('a site that breaks off in the middle of a file costs that file and nothing else', async () => {
  const site = createSite((asked, answer) => void answer.write('{', () => setTimeout(() => asked.socket.resetAndDestroy(), 50)))
  await new Promise<void>((resolve) => void site.listen(0, '127.0.0.1', resolve))
  await expect(new DeskEngine().fetch(`http://127.0.0.1:${(site.address() as AddressInfo).port}/release.json`)).rejects.toThrow()
  site.close()
})
