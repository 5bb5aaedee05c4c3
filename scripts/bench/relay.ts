/**
 * What one relay bears, on this machine: clients that one core serves, memory of a connection, and the cost of a poll
 * while the store grows. Takes about a minute and speaks to this machine only.
 */
import { fork, spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { cpus, tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { gConcat } from '../../src/base/bytes.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { dayOf, FETCH_ENTRY_SIZE } from '../../src/wire/index.ts'
import { Boxes } from '../../relay/boxes.ts'
import { Caller, keyOf } from '../../relay/caller.ts'
import { startRelay } from '../../relay/index.ts'
import { Store } from '../../relay/store.ts'
import type { Figures, Order } from './relay-clients.ts'
import { heading, ms, quantile, row } from './table.ts'

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))
const CLIENTS = 2000
const CONNECTIONS = 2 * CLIENTS
const CROWDS = 4
const SECONDS = 4
const BOUND_MS = 250

heading('One relay')
const folder = await mkdtemp(join(tmpdir(), 'zelna-bench-'))
const children: ChildProcess[] = []
try {
  await load()
  await growth()
} finally {
  for (const child of children) child.kill('SIGKILL')
  await rm(folder, { recursive: true })
}

async function load(): Promise<void> {
  // One core for the relay with all its threads, the last one: the others are for the clients.
  const isPinned = !spawnSync('taskset', ['-V']).error
  const pin = isPinned ? ['taskset', '-c', String(cpus().length - 1)] : []
  const [command, ...args] = [
    ...pin, process.execPath, '--import', 'tsx', here('../../relay/main.ts'), '--data', join(folder, 'load'), '--port', '0',
  ]
  const relay = spawn(command!, args, { stdio: ['ignore', 'pipe', 'inherit'] })
  children.push(relay)
  const [line] = (await once(createInterface(relay.stdout), 'line')) as [string]
  const crowds = Array.from({ length: CROWDS }, () => fork(here('relay-clients.ts'), { execArgv: ['--import', 'tsx'] }))
  children.push(...crowds)
  await Promise.all(crowds.map(wordOf))
  const tell = (order: Order) => Promise.all(crowds.map((crowd) => {
    crowd.send(order)
    return wordOf(crowd)
  }))

  // The first connections warm the relay up, so that what the others add is theirs.
  await tell({ kind: 'connect', line, clients: 100 })
  const before = await memoryOf(relay)
  await tell({ kind: 'connect', line, clients: CLIENTS / CROWDS })
  const after = await memoryOf(relay)
  if (before && after) {
    const each = (after - before) / (CONNECTIONS - 2 * 100 * CROWDS)
    row('memory of an idle connection', `${each.toFixed(1)} KB`, 'aim: 12 KB')
  }

  let served = 0
  for (const speed of [1, 2, 3, 4, 5, 6]) {
    const cpuBefore = await cpuOf(relay)
    const figures = await tell({ kind: 'run', seconds: SECONDS, speed })
    const cpu = ((await cpuOf(relay)) - cpuBefore) / SECONDS
    const waits = figures.flatMap(({ polls }) => polls)
    const late = figures.reduce((sum, figure) => sum + figure.late, 0)
    const texts = figures.reduce((sum, figure) => sum + figure.texts, 0)
    const slowest = waits.length ? quantile(waits, 0.99) : Infinity
    row(`${CLIENTS * speed} clients, 99 of 100 polls answered within`, ms(slowest),
      `${Math.round(waits.length / SECONDS)} polls and ${Math.round(texts / SECONDS)} texts a second, ${Math.round(cpu * 100)} % of a core`)
    if (late || slowest > BOUND_MS) break
    served = CLIENTS * speed
  }
  row(`clients that ${isPinned ? 'one core' : 'this machine'} serves`, String(served), `aim: 2000, 99 of 100 polls within ${BOUND_MS} ms`)
  for (const child of children.splice(0)) child.kill('SIGKILL')
}

/** The next message of a child, or a failure when it ends first. */
async function wordOf(child: ChildProcess): Promise<Figures> {
  const ended = once(child, 'exit').then(() => Promise.reject(new Error('the clients of the measurement ended')))
  const [word] = (await Promise.race([once(child, 'message'), ended])) as [Figures]
  return word
}

/** KB; nothing where the system does not tell. */
async function memoryOf({ pid }: ChildProcess): Promise<number | undefined> {
  await new Promise((resolve) => setTimeout(resolve, 1000))
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) || undefined
}

/** Seconds of work by all its threads. */
async function cpuOf({ pid }: ChildProcess): Promise<number> {
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  return (Number(fields[11]) + Number(fields[12])) / 100 || 0
}

async function growth(): Promise<void> {
  await coreInit()
  const today = dayOf(Date.now())
  const data = join(folder, 'growth')
  let kept = 0
  for (const size of [10_000, 100_000, 1_000_000]) {
    const store = await Store.open(join(data, 'mail'))
    const boxes = await Boxes.open(store, 'm', 1)
    for (; kept < size; kept += 5000) {
      await Promise.all(Array.from({ length: 5000 }, () => {
        const bytes = randomBytes(200)
        return boxes.put({
          box: bytes.slice(0, 16), id: bytes.slice(16, 32), bytes, day: today, until: today + 30, mark: bytes.slice(32, 48),
        })
      }))
    }
    await store.close()

    const since = performance.now()
    const relay = await startRelay({ data, port: false, limits: { requestsPerSecond: 1e9 } })
    const startMs = performance.now() - since
    const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
    const polls = Array.from({ length: 500 }, () => gConcat(...Array.from({ length: 18 }, () => {
      const entry = randomBytes(FETCH_ENTRY_SIZE)
      entry[48] = 64
      return entry
    })))
    let micros = Infinity
    for (let round = 0; round < 10; round++) {
      const before = process.cpuUsage()
      for (const entries of polls) await caller.mail({ kind: 'Fetch', entries, padTo: 2043 })
      const { user, system } = process.cpuUsage(before)
      micros = Math.min(micros, (user + system) / polls.length)
    }
    row(`a poll with ${size.toLocaleString('en')} envelopes kept`, `${micros.toFixed(0)} µs`,
      `aim: no growth; the relay starts in ${(startMs / 1000).toFixed(1)} s`)
    await relay.stop()
  }
}
