/**
 * A network of many relays on this machine, all linked, with people who have no relay in common: how long a text takes, how
 * many copies it leaves, and what the links cost. `npx tsx scripts/network.ts 100` takes some minutes.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { dayOf } from '../src/wire/index.ts'
import { Caller, keyOf, TestMailbox } from '../relay/caller.ts'
import { startRelay, type Relay } from '../relay/index.ts'
import { Store, recordKey } from '../relay/store.ts'
import { heading, ms, quantile, row } from './bench/table.ts'

const count = Number(process.argv[2] ?? 100)
const TEXTS = 500
const DEAD = Math.floor(count / 10)

await coreInit()
const home = await mkdtemp(join(tmpdir(), 'zelna-network-'))
const folder = (at: number) => join(home, String(at))
const relays: Relay[] = []
const random = (below: number) => Math.floor(Math.random() * below)
const pause = (wait: number) => new Promise((resolve) => setTimeout(resolve, wait))

heading(`${count} relays`)
try {
  for (let at = 0; at < count; at++) relays.push(await startRelay({ data: folder(at), limits: { requestsPerSecond: 1e9 } }))
  const lines = relays.map(({ line }) => line)
  const since = performance.now()
  for (const relay of relays) await relay.link(lines)
  const callers = await Promise.all(relays.map(async (relay) => {
    const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
    await caller.ask({ kind: 'Hello', anonymous: true })
    return caller
  }))

  const send = async (alive: readonly number[]): Promise<number> => {
    const [from, to] = [alive[random(alive.length)]!, alive[random(alive.length)]!]
    const box = new TestMailbox()
    const entries = box.entry(keyOf(lines[to]!))
    const laid = performance.now()
    const read = async () => {
      const answer = await callers[to]!.mail({ kind: 'Fetch', entries, padTo: 2043 })
      return answer.kind === 'Fetched' && answer.envelopes.length > 0
    }
    // As a client does that has known its next mailbox for a while.
    await read()
    const answer = await callers[from]!.mail({ kind: 'Deposit', envelope: box.envelope(dayOf(Date.now()), randomBytes(600)) })
    if (answer.kind !== 'Ok') throw new Error(`a text was refused: ${JSON.stringify(answer)}`)
    while (!(await read())) await pause(50)
    return performance.now() - laid
  }
  const all = relays.map((_, at) => at)
  await Promise.all(Array.from({ length: 50 }, () => send(all)))
  row('all linked, and a first text everywhere, after', ms(performance.now() - since))

  const idle = process.cpuUsage()
  await pause(10_000)
  const { user, system } = process.cpuUsage(idle)
  row('one relay without people uses', `${((user + system) / 1e5 / count).toFixed(2)} % of a core`)

  const rounds = async (alive: readonly number[]) => {
    const waits: number[] = []
    for (let sent = 0; sent < TEXTS; sent += 25) waits.push(...await Promise.all(Array.from({ length: 25 }, () => send(alive))))
    return waits
  }
  const cpu = process.cpuUsage()
  const waits = await rounds(all)
  const used = process.cpuUsage(cpu)
  row('from one relay to another, half of the texts take', ms(quantile(waits, 0.5)), `99 of 100 ${ms(quantile(waits, 0.99))}`)
  row('work of all relays together for one text', ms((used.user + used.system) / 1000 / TEXTS), 'with that of its writer and reader')

  for (const relay of relays.slice(0, DEAD)) await relay.stop()
  const late = await rounds(all.slice(DEAD))
  row(`with ${DEAD} relays dead, half of the texts take`, ms(quantile(late, 0.5)), `99 of 100 ${ms(quantile(late, 0.99))}`)

  await Promise.all(relays.map((relay) => relay.stop()))
  const kept = await Promise.all(all.map(async (at) => {
    const store = await Store.open(join(folder(at), 'mail'))
    let labels = 0
    for await (const some of store.entries(recordKey('m'))) labels += some.length
    await store.close()
    return labels
  }))
  const copies = kept.reduce((sum, labels) => sum + labels, 0)
  row('copies of one text in the whole network', (copies / (2 * TEXTS + 50)).toFixed(1), 'passed on to everybody: ' + count)
  row('the fullest relay holds', `${(Math.max(...kept) / (copies / count)).toFixed(1)} times the average`)
} finally {
  await Promise.allSettled(relays.map((relay) => relay.stop()))
  await rm(home, { recursive: true, force: true })
}
process.exit(0)
