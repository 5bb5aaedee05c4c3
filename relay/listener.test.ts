import { execFileSync } from 'node:child_process'
import { unwatchFile } from 'node:fs'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { connect } from 'node:tls'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { sleep, waits } from '../src/base/time.ts'
import { randomBytes } from '../src/core/index.ts'
import { dayOf } from '../src/wire/index.ts'
import { Caller, dial, keyOf, TestMailbox, TestQueue } from './caller.ts'
import { follow, startRelay, type Relay } from './index.ts'

let relay: Relay
let relayKey: Uint8Array
beforeAll(async () => {
  // Half a minute of patience becomes 0.6 s.
  waits.scale = 0.02
  relay = await startRelay({ proxy: true, limits: { connectionsPerAddress: 2, requestsPerSecond: 1e6, bytesPerHour: 100_000 } })
  relayKey = keyOf(relay.line)
})
afterAll(async () => {
  waits.scale = 1
  await relay.stop()
})

const from = (address: string) => Caller.connect(dial(relay.line, { 'x-forwarded-for': `10.9.9.9, ${address}` }), relayKey)
const closed = (socket: WebSocket) => new Promise((resolve) => socket.on('close', resolve))

test('a relay that cannot start says why, and leaves nothing open behind it', async () => {
  const data = await mkdtemp(join(tmpdir(), 'zelna-start-'))
  await expect(startRelay({ data, port: relay.port })).rejects.toThrow('EADDRINUSE')
  await expect(startRelay({ data, limits: { keepMail: 3 } as never })).rejects.toThrow('there is no limit named "keepMail"')
  const second = await startRelay({ data })
  await second.stop()
  await second.stop()
  await writeFile(join(data, 'relay.key'), 'damaged')
  await expect(startRelay({ data })).rejects.toThrow('is not a relay key')
  await rm(data, { recursive: true })
})

test('a relay shows a certificate that was made anew without a new start', async () => {
  const data = await mkdtemp(join(tmpdir(), 'zelna-tls-'))
  const [cert, key] = [join(data, 'cert.pem'), join(data, 'key.pem')]
  const certify = (name: string) => execFileSync('openssl', [
    'req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-subj', `/CN=${name}`, '-keyout', key, '-out', cert,
  ], { stdio: 'ignore' })
  certify('old')
  const own = await startRelay({ tls: { cert: await readFile(cert), key: await readFile(key) } })
  const log: string[] = []
  const shown = () => new Promise((resolve, reject) => {
    const socket = connect({ port: own.port, host: '127.0.0.1', rejectUnauthorized: false }, () => {
      resolve(socket.getPeerCertificate().subject.CN)
      socket.destroy()
    }).on('error', reject)
  })
  try {
    await follow({ cert, key }, own, (line) => log.push(line))
    expect(await shown()).toBe('old')
    certify('new')
    await expect.poll(shown).toBe('new')
    // Half of a pair changes nothing.
    await writeFile(key, 'damaged')
    await expect.poll(() => log.length).toBeGreaterThan(0)
    expect(await shown()).toBe('new')
  } finally {
    unwatchFile(cert)
    unwatchFile(key)
    await own.stop()
    await rm(data, { recursive: true })
  }
})

test('a file of links that is empty while it is being written unlinks nobody', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zelna-links-'))
  const links = join(folder, 'links')
  const [log, set]: [string[], (readonly string[])[]] = [[], []]
  try {
    await writeFile(links, '# soon\n')
    await follow({ links }, { link: async (lines) => void set.push(lines) } as Relay, (line) => log.push(line))
    expect([set, log]).toEqual([[], [expect.stringContaining('names no relay')]])
    await writeFile(links, relay.line)
    await expect.poll(() => set).toEqual([[relay.line]])
  } finally {
    unwatchFile(links)
    await rm(folder, { recursive: true })
  }
})

test('an address has its share of connections, and gets it back', async () => {
  const [first] = await Promise.all([from('2001:db8::1'), from('2001:db8::2')])
  await expect(from('2001:db8::3')).rejects.toThrow('429')
  await from('2001:db8:1::1')
  first!.close()
  await expect.poll(() => from('2001:db8::3').then(() => true, () => false)).toBe(true)
})

test('an address fills a relay only so fast, and nobody else pays for it', async () => {
  const lay = (caller: Caller) =>
    caller.mail({ kind: 'Deposit', envelope: new TestMailbox().envelope(dayOf(Date.now()), randomBytes(59_000)) })
  const greedy = await from('192.0.2.1')
  expect([await lay(greedy), await lay(greedy)]).toEqual([{ kind: 'Ok' }, { kind: 'Refused', code: 6 }])
  expect(await lay(await from('192.0.2.2'))).toEqual({ kind: 'Ok' })
})

test('whoever asks without end waits and is not refused, and others are answered meanwhile', async () => {
  const own = await startRelay({ proxy: true, limits: { questionsPerSecond: 50, requestsPerSecond: 1e6 } })
  const by = (address: string) => Caller.connect(dial(own.line, { 'x-forwarded-for': address }), keyOf(own.line))
  const [greedy, friend] = [await by('192.0.2.1'), await by('192.0.2.2')]
  const hello = { kind: 'Hello', anonymous: true } as const
  const answers: string[] = []
  const asked = Array.from({ length: 2000 }, () => greedy.ask(hello).then(({ kind }) => answers.push(kind), () => {}))
  await asked[0]
  for (let n = 0; n < 5; n++) expect(await friend.ask(hello)).toEqual({ kind: 'Ok' })
  expect(answers.length).toBeLessThan(2000)
  expect(new Set(answers)).toEqual(new Set(['Ok']))
  greedy.close()
  await own.stop()
})

test('an unfinished message in many pieces ends its socket, before it fills the memory', async () => {
  const socket = new WebSocket(relay.line)
  await new Promise((resolve) => socket.on('open', resolve))
  const code = new Promise((resolve) => socket.on('close', resolve))
  for (let i = 0; i < 100; i++) socket.send(new Uint8Array(1), { fin: false })
  // Against the rules, and not just silent for too long.
  expect(await code).toBe(1008)
})

test.concurrent('whoever opens a socket and says nothing is let go', async () => {
  await closed(new WebSocket(relay.line))
})

test.concurrent('silence is no reason to close while the other end is there', async ({ expect }) => {
  const there = await from('10.0.0.1')
  const gone = new WebSocket(relay.line, { autoPong: false })
  const caller = await Caller.connect(Object.assign(gone, { binaryType: 'arraybuffer' }) as never, relayKey)
  await expect.poll(() => caller.isOpen, { timeout: 20_000 }).toBe(false)
  expect(await there.ask({ kind: 'Hello', anonymous: true })).toEqual({ kind: 'Ok' })
})

test.concurrent('a text that went to somebody whose line died unseen is there when they come back', async ({ expect }) => {
  let later = 0
  const quiet = await startRelay({ clock: () => Date.now() + later })
  const key = keyOf(quiet.line)
  const line = Object.assign(new WebSocket(quiet.line, { autoPong: false }), { binaryType: 'arraybuffer' })
  const [reader, box] = [await Caller.connect(line as never, key), new TestMailbox()]
  const envelope = box.envelope(dayOf(Date.now()), randomBytes(300))
  await reader.mail({ kind: 'Deposit', envelope })
  const fetch = (caller: Caller) => caller.mail({ kind: 'Fetch', entries: box.entry(key), padTo: 2043 })
  expect(await fetch(reader)).toMatchObject({ envelopes: [envelope] })
  later = 60_000
  await expect.poll(() => reader.isOpen, { timeout: 20_000 }).toBe(false)
  expect(await fetch(await Caller.connect(dial(quiet.line), key))).toMatchObject({ envelopes: [envelope] })
  await quiet.stop()
})

test.concurrent('a client that does not read costs its own connection', async ({ expect }) => {
  const socket = dial(relay.line) as unknown as WebSocket
  const caller = await Caller.connect(socket as never, relayKey)
  const queue = new TestQueue(relayKey)
  socket.pause()
  // Each answer fills the largest class, whatever lies in the queue.
  const asked = Array.from({ length: 400 }, () => caller.ask(queue.fetch(16_384)).catch(() => 'lost'))
  await expect.poll(() => from('10.0.0.2').then((other) => other.ask({ kind: 'Hello', anonymous: true }))).toEqual({ kind: 'Ok' })
  await sleep(1000)
  socket.resume()
  expect(await Promise.all(asked)).toContain('lost')
})
