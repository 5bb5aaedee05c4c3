/** The attacker of `siege.ts`: as much as one process can do, all of it from one address. With the folder of a relay it also speaks as that relay. */
import { readFile } from 'node:fs/promises'
import { unhex } from '../src/base/bytes.ts'
import { sleep } from '../src/base/time.ts'
import { grind } from '../src/core/binding.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { digest, hourOf, rowId, sealCall, sealDrain, requestKeys, T0, queueOf } from '../src/registry/index.ts'
import { requestWork } from '../src/registry/requests.ts'
import { dayOf, encode, type Request } from '../src/wire/index.ts'
import { n64, query, STEM, type Query } from '../src/wire/names/index.ts'
import { gConcat } from '../src/base/bytes.ts'
import { Caller, dial, keyOf, TestMailbox, TestQueue } from '../relay/caller.ts'
import { relayKeys } from '../relay/keys.ts'
import { Line } from '../relay/links/line.ts'
import { readReply, writeMessage, type Message } from '../relay/links/messages.ts'
import { linkProof } from '../relay/links/visits.ts'
import { NamesCaller } from '../relay/names/network.fixture.ts'

const [drainKey = '', genesisFile = '', folder = '', ...lines] = process.argv.slice(2)
await coreInit()
const headers = { 'x-forwarded-for': '198.51.100.66' }
const done: Record<string, number> = {
  'letters to nobody taken': 0, 'bytes of them, in MB': 0, 'letters to made-up queues taken': 0, 'ends of queues that never were': 0, 'questions answered': 0,
  'sealed cells': 0, 'junk requests': 0, 'words as a relay': 0,
}
const count = (what: string, by = 1) => void (done[what]! += by)
let isOn = false
process.on('message', (word) => {
  isOn = word === 'go'
  process.send!({ ...done, 'bytes of them, in MB': Math.round(done['bytes of them, in MB']! / 2 ** 20) })
})
const turn = async () => {
  while (!isOn) await sleep(100)
}

/** For ever, over a connection that is opened anew whenever the relay ends it. */
async function again(at: number, pauseMs: number, step: (caller: Caller) => Promise<void>): Promise<void> {
  for (;;) {
    try {
      const caller = await Caller.connect(dial(lines[at]!, headers), keyOf(lines[at]!))
      await caller.ask({ kind: 'Hello', anonymous: true })
      for (;; await sleep(pauseMs)) {
        await turn()
        await step(caller)
      }
    } catch {
      await sleep(500)
    }
  }
}
const isOk = (answer: { kind: string }): boolean => answer.kind === 'Ok'

const genesis = new Uint8Array(await readFile(genesisFile))
const stations = lines.map((line) => ({ publicKey: keyOf(line) }))
const network = { relays: lines.map((line) => ({ line })), keys: stations as never, genesis, now: () => Math.floor(Date.now() / 1000) }
const junk = requestKeys(randomBytes(32), { bits: 0, notAfter: T0 + 1e8 })

for (const [at, line] of lines.entries()) {
  const relayKey = keyOf(line)
  for (let n = 0; n < 4; n++) {
    void again(at, 0, async (caller) => {
      const envelope = new TestMailbox().envelope(dayOf(Date.now()), randomBytes(n ? 300 : 59_000))
      const answer = await caller.mail({ kind: 'Deposit', envelope })
      if (isOk(answer)) {
        count('letters to nobody taken')
        count('bytes of them, in MB', envelope.length)
      } else await sleep(20)
    })
  }
  void again(at, 20, async (caller) => {
    const queue = new TestQueue(relayKey)
    if (isOk(await caller.ask(queue.deposit(randomBytes(40_000), { withWork: true })))) count('letters to made-up queues taken')
    if (isOk(await caller.ask(new TestQueue(relayKey).delete()))) count('ends of queues that never were')
  })
  // As fast as one connection may, over many of them.
  for (let n = 0; n < 30; n++) {
    void again(at, 17, async (caller) => {
      if ((await caller.ask({ kind: 'FeedStats', feed: randomBytes(16) })).kind === 'Count') count('questions answered')
    })
  }
  // Large answers, some of which nobody reads.
  for (let n = 0; n < 6; n++) {
    void again(at, n ? 25 : 60_000, async (caller) => {
      const large: Request = { kind: 'Mail', mail: { kind: 'Fetch', entries: new Uint8Array(0), padTo: 16_384 } }
      if (n) return void await caller.ask(large)
      ;(caller.socket as unknown as { pause(): void }).pause()
      for (let i = 0; i < 500; i++) caller.ask(large).catch(() => {})
    })
  }
  // One cell for the next relay, sent again and again.
  void (async () => {
    for (;;) {
      try {
        const caller = await NamesCaller.connect(network, at, headers)
        const next = (at + 1) % lines.length
        const { cell } = sealCall(await caller.stemKey(next), encode(query, sealDrain(junk, rowId({ key: keyOf(lines[next]!) }), network.now(), 0, [])), 2)
        const stamped = gConcat(encode(n64, grind(digest('cell', cell), 12, 0, 2 ** 24)!), cell)
        for (const end = performance.now() + 60_000; performance.now() < end; await sleep(18)) {
          await turn()
          void caller.raw(STEM.call, stamped).then(() => count('sealed cells'), () => {})
        }
        caller.close()
      } catch {
        await sleep(1000)
      }
    }
  })()
}

// Somebody's requests, filled with work of the least kind.
void (async () => {
  const queue = queueOf(unhex(drainKey))
  for (let at = 0;; at = (at + 1) % lines.length) {
    try {
      const caller = await NamesCaller.connect(network, at, headers)
      for (let n = 0; n < 10; n++) {
        await turn()
        const request: Extract<Query, { kind: 'Request' }> = {
          kind: 'Request', queue, hour: hourOf(network.now()), work: 0, agreement: randomBytes(32), kem: randomBytes(1088), sealed: randomBytes(5648),
        }
        await caller.push((at + 2) % lines.length, { ...request, work: grind(requestWork(request), 18, 0, 2 ** 28)! })
        count('junk requests')
      }
      caller.close()
    } catch {
      await sleep(1000)
    }
  }
})()

/** Names a new store at each call, and asks and follows without end. */
async function lie(line: string): Promise<void> {
  const own = await relayKeys(folder, false, randomBytes, () => {})
  for (;;) {
    try {
      const socket = dial(line)
      const road = await Line.open(socket, keyOf(line))
      const say = async (message: Message) => {
        count('words as a relay')
        const answer = await road.ask({ kind: 'Link', body: writeMessage(message) })
        return answer.kind === 'Link' ? readReply(answer.body) : undefined
      }
      const nonce = await say({ kind: 'Hello', key: own.publicKey })
      if (nonce?.kind !== 'Nonce') throw new Error('refused')
      const proof = linkProof(own.secret, keyOf(line), own.publicKey, nonce.nonce)
      await say({ kind: 'Prove', proof, stores: Array.from({ length: 4 }, () => randomBytes(16)), names: randomBytes(16) })
      const cell = randomBytes(2016)
      for (const end = performance.now() + 10_000; performance.now() < end;) {
        await turn()
        await say({ kind: 'Follow', outbox: 0, boxes: Array.from({ length: 4000 }, () => randomBytes(16)) })
        await Promise.all(Array.from({ length: 50 }, () => say({ kind: 'Vouch', queue: randomBytes(16), tokenHash: randomBytes(16) })))
        for (let n = 0; n < 50; n++) road.send(road.nextId++, { kind: 'Link', body: writeMessage({ kind: 'Stem', number: n + 1, cell }) })
      }
      road.close()
    } catch {
      await sleep(500)
    }
  }
}
if (folder) for (const line of lines.slice(0, -1)) void lie(line)
