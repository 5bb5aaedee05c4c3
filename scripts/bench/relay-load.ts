/**
 * Clients that ask a relay for as much as they may, in a process of their own: told by messages what to do, it answers how
 * long that took.
 */
import { gConcat } from '../../src/base/bytes.ts'
import { coreInit, randomBytes, sha256 } from '../../src/core/index.ts'
import { dayOf, encodeRequest, MAX_FILE_ENVELOPE, writeEnvV2, type Request, type RequestOf } from '../../src/wire/index.ts'
import { Caller, dial, keyOf, TestFileBox, TestMailbox, TestQueue } from '../../relay/caller.ts'

/**
 * The parent sends a load after it hears `started`, and hears `ready` once connections and
 * requests are in place. A `lay` then waits for one more message before it runs and says `done`;
 * an `attack` is already under way and lasts as long as its process.
 */
export type Load =
  /** As many deposits as that, as fast as they are taken. */
  | { kind: 'lay'; line: string; what: 'text' | 'chunk'; count: number }
  /** Eight connections, each within its limits, for ever. Answers once everything is in place for it. */
  | { kind: 'attack'; line: string; by: Attack }

/** What costs a relay most. */
export type Attack = 'acknowledgements' | 'registrations' | 'polls' | 'reads of a file' | 'lists of a file' | 'deposits of chunks'

const CONNECTIONS = 8
/** Just below what one connection may ask. */
const REQUESTS_PER_SECOND = 58
const IN_FLIGHT = 32
const FULL = 1024
/** A chunk that fills its envelope. */
const CHUNK = MAX_FILE_ENVELOPE - 147

const today = dayOf(Date.now())
const mail = (mail: RequestOf<'Mail'>['mail']): Request => ({ kind: 'Mail', mail })
const connect = (line: string, count: number) => Promise.all(Array.from({ length: count }, async () => {
  const caller = await Caller.connect(dial(line), keyOf(line))
  await caller.ask({ kind: 'Hello', anonymous: true })
  return caller
}))

/**
 * The loops share `next`, and nothing is awaited between its check and its increment, so each
 * request goes out once. With eight connections, loops 0, 8, 16 and 24 share the first.
 */
async function all(callers: readonly Caller[], requests: readonly Uint8Array[]): Promise<void> {
  let next = 0
  await Promise.all(Array.from({ length: Math.max(IN_FLIGHT, callers.length) }, async (_, i) => {
    while (next < requests.length) {
      const answer = await callers[i % callers.length]!.ask(requests[next++]!)
      // A refused request must not count as work done: the error ends this process, and with it
      // the parent's wait.
      if (answer.kind === 'Error' || (answer.kind === 'Mail' && answer.mail.kind === 'Refused')) throw new Error(JSON.stringify(answer))
    }
  }))
}

/**
 * Envelopes are made and connections opened here; only the returned function sends, so that the
 * preparation stays outside the measured time.
 */
async function lay({ line, what, count }: Extract<Load, { kind: 'lay' }>): Promise<() => Promise<void>> {
  const file = new TestFileBox()
  const requests = Array.from({ length: count }, () => encodeRequest(mail({
    kind: 'Deposit',
    envelope: what === 'text' ? new TestMailbox().envelope(today, randomBytes(400)) : file.envelope(today, randomBytes(CHUNK)),
  })))
  const callers = await connect(line, CONNECTIONS)
  return () => all(callers, requests)
}

async function attack({ line, by }: Extract<Load, { kind: 'attack' }>): Promise<void> {
  const relayKey = keyOf(line)
  const callers = await connect(line, CONNECTIONS)
  const requests = await arm(by, relayKey, (some) => paced(callers, some))
  callers.forEach((caller) => {
    let next = Math.floor(Math.random() * requests.length)
    // Asks about every 17 ms without waiting for the last answer, so a slow relay gets no relief.
    // A failed request is dropped.
    setInterval(() => void caller.ask(requests[next++ % requests.length]!).catch(() => {}), 1000 / REQUESTS_PER_SECOND)
  })
}

/** Fills what is to be asked for, and gives the requests that ask. */
async function arm(by: Attack, relayKey: Uint8Array, fill: (requests: Uint8Array[]) => Promise<void>): Promise<Uint8Array[]> {
  const full = (make: () => Request, count = FULL) => fill(Array.from({ length: count }, () => encodeRequest(make())))
  const [box, queue, file] = [new TestMailbox(), new TestQueue(relayKey), new TestFileBox()]
  const key = randomBytes(16)
  // The key opens this tag, the first 16 bytes of its hash. The letters laid carry one that
  // differs in a single bit of the last byte, so they share 15 bytes with it and none is equal.
  const tag = sha256(key).slice(0, 16)
  // Tags that begin like the one that is acknowledged.
  const ackTag = tag.map((byte, i) => (i === 15 ? byte ^ 1 : byte))
  const letter = () => mail({ kind: 'Deposit', envelope: writeEnvV2(
    { depositKey: box.key, day: today, ackTag, envelope: gConcat(box.id, randomBytes(17)) }, (statement) => box.sign(statement),
  ) })
  const read = (placesOnly: boolean) =>
    [encodeRequest(mail({ kind: 'Read', placesOnly, after: new Uint8Array(18), entries: file.entry(relayKey), padTo: 60_011 }))]
  switch (by) {
    case 'acknowledgements':
      await full(letter)
      return [encodeRequest(mail({ kind: 'Ack', cell: { mailbox: box.id, day: today, opened: Array.from({ length: 63 }, () => ({ tag, key })) } }))]
    case 'registrations':
      // The queue is registered before it is filled; the attack then repeats the registration
      // while 1024 deposits have gone into it.
      await fill([encodeRequest(queue.register())])
      await full(() => queue.deposit(randomBytes(17)))
      return [encodeRequest(queue.register())]
    case 'polls':
      await full(letter)
      return [encodeRequest(mail({ kind: 'Fetch', entries: gConcat(...Array.from({ length: 18 }, () => box.entry(relayKey))), padTo: 16_384 }))]
    case 'reads of a file':
      await full(() => mail({ kind: 'Deposit', envelope: file.envelope(today, randomBytes(200)) }))
      return read(false)
    case 'lists of a file':
      await full(() => mail({ kind: 'Deposit', envelope: file.envelope(today, randomBytes(200)) }))
      return read(true)
    case 'deposits of chunks':
      // Nothing is laid beforehand. Each connection goes round these 500 in about 9 s from a
      // random start, so chunks come up again.
      return Array.from({ length: 500 }, () =>
        encodeRequest(mail({ kind: 'Deposit', envelope: new TestFileBox().envelope(today, randomBytes(CHUNK)) })))
    default: return by satisfies never
  }
}

/** Within the limits too. */
async function paced(callers: readonly Caller[], requests: readonly Uint8Array[]): Promise<void> {
  // 58 × 8 × 0.9 gives 417 requests a batch, so 1024 letters go out as 417, 417 and 190.
  const each = Math.floor(REQUESTS_PER_SECOND * callers.length * 0.9)
  for (let at = 0; at < requests.length; at += each) {
    // The second starts before the batch does, so it covers the time of the batch and only the
    // rest is waited for.
    const second = new Promise((resolve) => setTimeout(resolve, 1000))
    await all(callers, requests.slice(at, at + each))
    await second
  }
}

await coreInit()
process.on('message', async (load: Load | 'go') => {
  // This handler hears `go` as well, which is meant for the `once` below.
  if (load === 'go') return
  if (load.kind === 'attack') {
    await attack(load)
    return process.send!('ready')
  }
  const work = await lay(load)
  process.send!('ready')
  await new Promise((resolve) => process.once('message', resolve))
  await work()
  process.send!('done')
})
process.send!('started')
