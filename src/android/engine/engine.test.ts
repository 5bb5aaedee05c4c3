/*
 * Drives the page's side of the phone engine through the shell's engine against a WebSocket server
 * on this machine. Before each test the bridge gets a new engine with its own home directory, and
 * the module cache is emptied, so the modules loaded next start with a link that is not yet bound.
 * The helpers load the engine module on demand and turn a socket's callbacks into promises, which
 * must be made before the event they wait for.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { bridgeTo } from '../../../shells/android/bridged.fixture.ts'
import type { Engine } from '../../../shells/android/engine.ts'
import { androidShell } from '../../../shells/android/index.ts'
import { plugShell } from '../../net/index.ts'
import type { RelaySocket } from '../../net/types.ts'

let engine: Engine
let server: WebSocketServer
let port: number
let home: string
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'zelna-engine-'))
  ;({ engine } = androidShell(home))
  bridgeTo(engine)
  vi.resetModules()
  // Port 0 lets the system choose a free port, so it can be read only once the server is
  // listening.
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await new Promise((resolve) => server.once('listening', resolve))
  port = (server.address() as AddressInfo).port
})
afterEach(() => {
  engine.stop()
  rmSync(home, { recursive: true, force: true })
  plugShell(null)
  vi.unstubAllGlobals()
  for (const client of server.clients) client.terminate()
  server.close()
})
const open = async (url: string): Promise<RelaySocket> => (await import('./engine.ts')).phoneEngine.openSocket({ url } as never, false)
const opened = (socket: RelaySocket) => new Promise((resolve) => { socket.onopen = resolve })
const closed = (socket: RelaySocket) => new Promise<unknown>((resolve) => { socket.onclose = resolve })

test('messages cross in both directions whole and in order, however many come at once', async () => {
  // Each message comes back 200 times with a counter byte at its end, so a lost, doubled or
  // swapped one shows. 200 also passes the credit step of 32 six times, at 32, 64 and on to 192.
  server.on('connection', (client) => client.on('message', (data) => { for (let at = 0; at < 200; at++) client.send(Buffer.concat([data as Buffer, Buffer.from([at])])) }))
  const socket = await open(`ws://127.0.0.1:${port}`)
  expect(() => socket.send(Uint8Array.of(1))).toThrow('InvalidStateError')
  const got: number[][] = []
  socket.onmessage = ({ data }) => got.push([...new Uint8Array(data)])
  await opened(socket)
  expect([socket.readyState, socket.via]).toEqual([1, 'direct'])
  socket.send(Uint8Array.of(7, 8))
  await vi.waitFor(() => expect(got).toHaveLength(200))
  expect(got).toEqual(Array.from({ length: 200 }, (_, at) => [7, 8, at]))
  const end = closed(socket)
  socket.close()
  // The second call finds the socket closing and returns, so one close frame and one grace timer
  // exist.
  socket.close()
  expect(await end).toEqual({ code: 1000, reason: '', wasClean: true })
})

test('a relay out of reach is told, and no other way is tried', async () => {
  const webSocket = vi.fn()
  vi.stubGlobal('WebSocket', webSocket)
  const socket = await open('ws://127.0.0.1:1')
  expect(await closed(socket)).toEqual({ code: 1006, reason: 'err9', wasClean: false })
  expect([socket.errClass, (await import('./socket.ts')).nativeErrHint()]).toEqual([9, 9])
  expect(webSocket).not.toHaveBeenCalled()
  // The address is refused before a stream is opened; the async helper turns the throw into a
  // rejection.
  await expect(open('http://example.org')).rejects.toThrow('unsupported relay url')
})

test('a new page ends the streams of the one before, and an engine that says nothing ends a socket all the same', async () => {
  const first = await open(`ws://127.0.0.1:${port}`)
  await opened(first)
  // Emptying the cache gives the next import a second link, which greets the engine as a reloaded
  // page would.
  vi.resetModules()
  const next = await open(`ws://127.0.0.1:${port}`)
  await opened(next)
  await vi.waitFor(() => expect(server.clients.size).toBe(1))
  // Must come before close(), or the grace timer would run on the real clock.
  vi.useFakeTimers()
  engine.take = () => {}
  const end = closed(next)
  next.close()
  await vi.advanceTimersByTimeAsync(3000)
  vi.useRealTimers()
  expect(await end).toEqual({ code: 1006, reason: 'no terminal frame', wasClean: false })
})

test('where the engine dials', async () => {
  const { nativeTargetOf } = await import('./socket.ts')
  const target = (url: string) => nativeTargetOf({ url } as never)
  expect(target('wss://R1.example.org')).toEqual({ kind: 'wss', host: 'r1.example.org', port: 443, sni: 'r1.example.org', path: '/' })
  expect(target('ws://10.0.0.1:9099')).toEqual({ kind: 'ws', host: '10.0.0.1', port: 9099, sni: '', path: '/' })
  expect(target('wss://[200::1]:1')).toEqual({ kind: 'wss', host: '200::1', port: 1, sni: '', path: '/' })
  expect(target('nonsense')).toBeNull()
})
