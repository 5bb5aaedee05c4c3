/**
 * A network of many relays on this machine, all linked, with people who have no relay in common: how long a text takes, also
 * while others take names, how many copies it leaves, and what the links cost. `npx tsx scripts/network.ts 100` takes some ten
 * minutes.
 */
import { fork, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { sleep } from '../src/base/time.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { dayOf } from '../src/wire/index.ts'
import { TRIAL_WORK, writeGenesis } from '../src/registry/index.ts'
import { Caller, dial, keyOf, TestMailbox } from '../relay/caller.ts'
import { relayKeys } from '../relay/keys.ts'
import { recordKey, Store } from '../relay/store.ts'
import { heading, ms, quantile, row, seconds } from './bench/table.ts'
import type { Order } from './network-relays.ts'

const count = Number(process.argv[2] ?? 100)
/** Relays that share a process. */
const TOGETHER = 20
const TEXTS = 500
const AT_ONCE = 25
const IDLE_MS = 30_000
/** From the first claims until their names are there. */
const BEGIN_MS = 90_000

await coreInit()
const home = await mkdtemp(join(tmpdir(), 'zelna-network-'))
const processes: ChildProcess[] = []
const random = (below: number) => Math.floor(Math.random() * below)
const tell = (order: Order) => Promise.all(processes.map(async (one) => {
  one.send(order)
  return (await once(one, 'message'))[0] as unknown
}))
const work = async () => (await tell({ kind: 'work' })).reduce<number>((sum, one) => sum + (one as number), 0)

heading(`${count} relays`)
try {
  const lines: string[] = []
  for (let first = 0; first < count; first += TOGETHER) {
    const args = [home, String(first), String(Math.min(TOGETHER, count - first))]
    const one = fork(fileURLToPath(new URL('network-relays.ts', import.meta.url)), args, { execArgv: ['--import', 'tsx'] })
    processes.push(one)
    lines.push(...(await once(one, 'message'))[0] as string[])
  }
  const since = performance.now()
  await tell({ kind: 'link', lines })
  const callers = await Promise.all(lines.map(async (line) => {
    const caller = await Caller.connect(dial(line), keyOf(line))
    await caller.ask({ kind: 'Hello', anonymous: true })
    return caller
  }))

  const send = async (alive: readonly number[]): Promise<number> => {
    const [from, to] = [alive[random(alive.length)]!, alive[random(alive.length)]!]
    const box = new TestMailbox()
    const entries = box.entry(keyOf(lines[to]!))
    const read = async () => {
      const answer = await callers[to]!.mail({ kind: 'Fetch', entries, padTo: 2043 })
      return answer.kind === 'Fetched' && answer.envelopes.length > 0
    }
    // A client knows its next mailbox, and asks for it long before something comes.
    await read()
    await sleep(1000)
    const laid = performance.now()
    const answer = await callers[from]!.mail({ kind: 'Deposit', envelope: box.envelope(dayOf(Date.now()), randomBytes(600)) })
    if (answer.kind !== 'Ok') throw new Error(`a text was refused: ${JSON.stringify(answer)}`)
    while (!(await read())) await sleep(50)
    return performance.now() - laid
  }
  const rounds = async (alive: readonly number[]) => {
    const waits: number[] = []
    while (waits.length < TEXTS) waits.push(...await Promise.all(Array.from({ length: AT_ONCE }, () => send(alive))))
    return waits
  }
  const all = lines.map((_, at) => at)
  await Promise.all(Array.from({ length: AT_ONCE }, () => send(all)))
  row('linked, and the first texts everywhere, after', seconds(performance.now() - since))

  await work()
  await sleep(IDLE_MS)
  row('a relay that nobody uses takes', `${(((await work()) / count / (IDLE_MS / 1000)) * 100).toFixed(2)} %`, 'of a core')
  const waits = await rounds(all)
  row('from relay to relay, half of the texts take', ms(quantile(waits, 0.5)), `99 of 100 ${ms(quantile(waits, 0.99))}`)
  row('work of all relays together for one text', ms(((await work()) / TEXTS) * 1000), 'with the polls of its reader')

  const names = await startNames(lines)
  await sleep(BEGIN_MS)
  await work()
  const beside = await rounds(all)
  row('while names are taken, half of the texts take', ms(quantile(beside, 0.5)), `99 of 100 ${ms(quantile(beside, 0.99))}`)
  await work()
  await sleep(IDLE_MS)
  row('a relay that agrees on 100 names a minute takes', `${(((await work()) / count / (IDLE_MS / 1000)) * 100).toFixed(2)} %`, 'of a core; aim: 10 %')
  const waited = await names.stop()
  row('half of the names are there after', seconds(quantile(waited, 0.5) * 1000), `99 of 100 ${seconds(quantile(waited, 0.99) * 1000)}; ${waited.length} names`)

  // The first of each process.
  const dead = Math.max(1, Math.round(TOGETHER / 10))
  await tell({ kind: 'stop', count: dead })
  const alive = all.filter((at) => at % TOGETHER >= dead)
  const late = await rounds(alive)
  row(`with ${count - alive.length} of them dead, half take`, ms(quantile(late, 0.5)), `99 of 100 ${ms(quantile(late, 0.99))}`)

  await tell({ kind: 'stop', count: TOGETHER })
  const kept = await Promise.all(all.map(async (at) => {
    const store = await Store.open(join(home, String(at), 'mail'))
    let labels = 0
    for await (const some of store.entries(recordKey('m'))) labels += some.length
    await store.close()
    return labels
  }))
  const copies = kept.reduce((sum, labels) => sum + labels, 0)
  row('copies of one text in the whole network', (copies / (2 * TEXTS + AT_ONCE)).toFixed(1), `${count} if all were passed on to all`)
  row('the fullest relay holds', `${(Math.max(...kept) / (copies / count)).toFixed(1)} times`, 'the average')
} finally {
  for (const one of processes) one.kill('SIGKILL')
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit(0)

/** All relays keep a registry together, and somebody takes a name all the time. `stop` says how long each waited for theirs, in seconds. */
async function startNames(lines: readonly string[]): Promise<{ stop(): Promise<number[]> }> {
  const keys = await Promise.all(lines.map((_, at) => relayKeys(join(home, String(at)), false, randomBytes, () => {})))
  const genesis = writeGenesis({
    now: Date.now() / 1000, work: TRIAL_WORK,
    stations: keys.map(({ publicKey, vote }, at) =>
      ({ key: publicKey, voteKey: vote.publicKey, operator: `${at}`, host: '127.0.0.1', port: Number(new URL(lines[at]!).port), keepMailDays: 30 })),
  })
  const file = join(home, 'genesis')
  await writeFile(file, genesis)
  await tell({ kind: 'names', genesis: file })
  const people = fork(fileURLToPath(new URL('network-names.ts', import.meta.url)), [file, ...lines], { execArgv: ['--import', 'tsx'] })
  return {
    async stop() {
      people.send('stop')
      const [waits] = (await once(people, 'message')) as [number[]]
      people.kill()
      return waits
    },
  }
}
