import { connect } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { randomBytes } from '../src/core/index.ts'
import { dayOf, encodeRequest, type Request } from '../src/wire/index.ts'
import { Caller, dial, keyOf, TestAccount, TestFileBox, TestMailbox, TestQueue } from './caller.ts'
import { startRelay, type Relay } from './index.ts'

/** Chance that a failing run can repeat: give its number as SEED. ROUNDS makes it last. */
const SEED = Number(process.env['SEED'] ?? Date.now() % 2 ** 31)
const ROUNDS = Number(process.env['ROUNDS'] ?? 1)

let state = SEED
function roll(below: number): number {
  state = (Math.imul(state, 1103515245) + 12345) >>> 0
  return Math.floor((state / 2 ** 32) * below)
}
const noise = (length: number) => Uint8Array.from({ length }, () => roll(256))

let relay: Relay
let relayKey: Uint8Array
beforeAll(async () => {
  console.log(`SEED=${SEED}`)
  const limits = { requestsPerSecond: 1e6, signatureChecksPerSecond: 1e6 }
  relay = await startRelay({ limits })
  relayKey = keyOf(relay.line)
})
afterAll(() => relay.stop())

/** An ordinary client, with the work of every kind that a relay does for one. */
async function ordinary(): Promise<void> {
  const caller = await Caller.connect(dial(relay.line), relayKey)
  const box = new TestMailbox()
  const envelope = box.envelope(dayOf(Date.now()), randomBytes(400))
  expect(await caller.mail({ kind: 'Deposit', envelope })).toEqual({ kind: 'Ok' })
  expect(await caller.mail({ kind: 'Fetch', entries: box.entry(relayKey), padTo: 2043 })).toMatchObject({ envelopes: [envelope] })
  const queue = new TestQueue(relayKey)
  await caller.ask(queue.register())
  expect(await caller.ask(queue.deposit(randomBytes(400)))).toEqual({ kind: 'Ok' })
  expect(await caller.ask(queue.fetch())).toMatchObject({ envelopes: [expect.anything()] })
  caller.close()
}

function samples(): Request[] {
  const account = new TestAccount()
  const queue = new TestQueue(relayKey)
  const [box, file] = [new TestMailbox(), new TestFileBox()]
  const id = noise(16)
  return [
    account.publish(1, [1, 2]), { kind: 'FetchBundle', account: account.key }, { kind: 'PrekeyCount', account: account.key },
    queue.register(), queue.deposit(noise(300)), queue.fetch(2043), queue.fetch(2043, 1), queue.delete(),
    { kind: 'Mail', mail: { kind: 'Deposit', envelope: box.envelope(dayOf(Date.now()), noise(300)) } },
    { kind: 'Mail', mail: { kind: 'Fetch', entries: box.entry(relayKey), padTo: 2043 } },
    { kind: 'Mail', mail: { kind: 'Deposit', envelope: file.envelope(dayOf(Date.now()), noise(300)) } },
    { kind: 'Mail', mail: { kind: 'Read', placesOnly: false, after: noise(18), entries: file.entry(relayKey), padTo: 2043 } },
    { kind: 'Mail', mail: { kind: 'Hold', mark: { version: 1, mailbox: file.id, untilHour: 2 ** 31, work: 1 } } },
    { kind: 'Mail', mail: file.erase(1) },
    { kind: 'Mail', mail: { kind: 'Ack', cell: { mailbox: box.id, day: 1, opened: [{ tag: id, key: id }] } } },
    { kind: 'CallAttach', conduit: id, token: id, otherTokenHash: id }, { kind: 'FetchFeed', feed: id, since: 0, most: 64 },
  ]
}

test('bytes that are no connection end at most themselves', async () => {
  const { port } = relay
  const ends: Promise<unknown>[] = []
  for (let i = 0; i < 30 * ROUNDS; i++) {
    const socket = connect(port, '127.0.0.1').resume()
    socket.on('error', () => {})
    ends.push(new Promise((resolve) => socket.on('close', resolve)))
    if (i % 3) socket.write('GET / HTTP/1.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n'
      + (i % 3 === 1 ? `Sec-WebSocket-Key: ${Buffer.from(noise(16)).toString('base64')}\r\n\r\n` : '\r\n'))
    socket.end(noise(roll(2000)))
  }
  for (const message of ['text', noise(48), noise(47), noise(65_535), noise(65_536), noise(0)]) {
    const socket = new WebSocket(relay.line)
    socket.on('error', () => {})
    socket.on('open', () => socket.send(message))
    ends.push(new Promise((resolve) => socket.on('close', resolve)))
  }
  await Promise.all(ends)
  await ordinary()
})

test('a message that does not open, is too short or has no id ends its connection only', async () => {
  for (const misbehave of [
    (caller: Caller) => caller.socket.send(noise(528)),
    (caller: Caller) => caller.send(0, { kind: 'Hello', anonymous: true }),
  ]) {
    const caller = await Caller.connect(dial(relay.line), relayKey)
    const lost = caller.ask({ kind: 'Hello', anonymous: true }).then(() => caller.ask(Uint8Array.of(19)))
    misbehave(caller)
    await expect(lost).rejects.toThrow('closed')
  }
  await ordinary()
})

test('noise in every request, and valid ones with a byte changed, get one answer each while others are served', async () => {
  const attackers = await Promise.all([1, 2, 3, 4].map(() => Caller.connect(dial(relay.line), relayKey)))
  const memory: number[] = []
  for (let round = 0; round < 4 * ROUNDS; round++) {
    for (const sample of samples()) {
      const valid = encodeRequest(sample)
      const answers = Array.from({ length: 60 }, (_, i) => {
        const attacker = attackers[i % attackers.length]!
        const bad = valid.slice(0, i % 4 ? undefined : roll(valid.length))
        for (let changes = 1 + roll(3); changes > 0; changes--) bad[roll(bad.length)] = roll(256)
        // Frames of a call are the one thing that is never answered.
        if (!bad.length || bad[0] === 19) return undefined
        return attacker.ask(bad)
      })
      await Promise.all(answers)
    }
    for (let variant = 0; variant < 256; variant++) {
      if (variant !== 19) await attackers[variant % 4]!.ask(Uint8Array.of(variant, ...noise(roll(300))))
    }
    await ordinary()
    memory.push(process.memoryUsage().rss / 2 ** 20)
  }
  if (ROUNDS > 1) console.log(`MB after each round: ${memory.map(Math.round).join(' ')}`)
  // The first round warms up.
  expect(memory.at(-1)! - memory[1]!).toBeLessThan(50)
  expect(attackers.every(({ isOpen }) => isOpen)).toBe(true)
}, 20_000 * ROUNDS)
