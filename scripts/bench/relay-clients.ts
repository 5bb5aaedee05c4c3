/**
 * Many clients at their own rhythm, in a process of their own. It is told by messages how many to connect and how fast to
 * run, and answers with the waits it measured.
 */
import { gConcat } from '../../src/base/bytes.ts'
import { sleep } from '../../src/base/time.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { dayOf, encodeRequest, FETCH_ENTRY_SIZE, type Request } from '../../src/wire/index.ts'
import { Caller, dial, keyOf, TestMailbox, TestQueue } from '../../relay/caller.ts'

export type Order =
  | { kind: 'connect'; line: string; clients: number }
  /** `speed` 2 polls twice as often, which is the work of twice as many clients. */
  | { kind: 'run'; seconds: number; speed: number }
export interface Figures {
  /** Waits for the answer to a poll, in ms. */
  polls: number[]
  late: number
  texts: number
}

const SLOTS = 18
/** With more than two contacts a client sends four requests in each tick. */
const REQUESTS = 4
const TEXT_EVERY_MS = 30_000

interface Person {
  anonymous: Caller
  identity: Caller
  queue: TestQueue
  polls: Uint8Array[]
  /** Mailboxes that somebody wrote to, for the next poll. */
  waiting: { box: TestMailbox; ackKey: Uint8Array; day: number }[]
}

let relayKey: Uint8Array
const people: Person[] = []
const uniform = (from: number, to: number) => from + Math.random() * (to - from)

async function connect(line: string, clients: number): Promise<void> {
  relayKey = keyOf(line)
  const noiseEntry = () => {
    const entry = randomBytes(FETCH_ENTRY_SIZE)
    entry[48] = 64
    return entry
  }
  while (people.length < clients) {
    await Promise.all(Array.from({ length: Math.min(50, clients - people.length) }, async () => {
      const [anonymous, identity] = await Promise.all([0, 1].map(() => Caller.connect(dial(line), relayKey)))
      await anonymous!.ask({ kind: 'Hello', anonymous: true })
      const queue = new TestQueue(relayKey)
      await anonymous!.ask(queue.register())
      const polls = Array.from({ length: REQUESTS }, () => encodeRequest({
        kind: 'Mail', mail: { kind: 'Fetch', entries: gConcat(...Array.from({ length: SLOTS }, noiseEntry)), padTo: 2043 },
      }))
      people.push({ anonymous: anonymous!, identity: identity!, queue, polls, waiting: [] })
    }))
  }
}

async function run(seconds: number, speed: number): Promise<Figures> {
  const figures: Figures = { polls: [], late: 0, texts: 0 }
  const end = performance.now() + seconds * 1000
  const open = new Set<number>()
  let next = 0

  /** Does `task` again and again with the given waits until the time is over. */
  const every = async (from: number, to: number, task: () => Promise<unknown>) => {
    for (let wait = uniform(0, to) / speed; performance.now() + wait < end; wait = uniform(from, to) / speed) {
      await sleep(wait)
      void task()
    }
  }
  const timed = async (caller: Caller, request: Request | Uint8Array) => {
    const since = performance.now()
    const mark = next++
    open.add(mark)
    const answer = await caller.ask(request)
    open.delete(mark)
    figures.polls.push(performance.now() - since)
    return answer
  }

  const tick = async (person: Person) => {
    const mine = person.waiting.splice(0, SLOTS)
    const answers = await Promise.all(person.polls.map((poll, i) => timed(person.anonymous, i || !mine.length ? poll : {
      kind: 'Mail', mail: { kind: 'Fetch', entries: gConcat(...mine.map(({ box }) => box.entry(relayKey))), padTo: 2043 },
    })))
    const [first] = answers
    if (mine.length && first?.kind === 'Mail' && first.mail.kind === 'Fetched') figures.texts += first.mail.envelopes.length
    for (const { box, ackKey, day } of mine) {
      const [tag, key] = [box.envelope(day, randomBytes(17), ackKey).slice(35, 51), ackKey]
      await person.anonymous.mail({ kind: 'Ack', cell: { mailbox: box.id, day, opened: [{ tag, key }] } })
    }
  }
  const write = async (person: Person) => {
    const [box, ackKey, day] = [new TestMailbox(), randomBytes(16), dayOf(Date.now())]
    await person.anonymous.mail({ kind: 'Deposit', envelope: box.envelope(day, randomBytes(400), ackKey) })
    people[Math.floor(Math.random() * people.length)]!.waiting.push({ box, ackKey, day })
  }

  await Promise.all(people.flatMap((person) => [
    every(1500, 3000, () => tick(person)),
    every(20_000, 40_000, () => person.anonymous.ask(person.queue.fetch(16_384, person.anonymous.nextId - 1))),
    every(25_000, 45_000, () => person.identity.ask({ kind: 'PrekeyCount', account: person.queue.key })),
    every(TEXT_EVERY_MS / 2, TEXT_EVERY_MS * 1.5, () => write(person)),
  ]))
  await sleep(500)
  figures.late = open.size
  return figures
}

await coreInit()
process.on('message', async (order: Order) => {
  if (order.kind === 'run') return process.send!(await run(order.seconds, order.speed))
  await connect(order.line, order.clients)
  process.send!('connected')
})
process.send!('ready')
