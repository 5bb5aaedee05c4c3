/**
 * What one relay bears, on this machine: clients that one core serves, memory of a connection, what it lays on the disk in a
 * second, how long others wait while somebody attacks it, and the cost of a poll while the store grows. Takes some minutes
 * and speaks to this machine only.
 */
import { fork, spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { cpus, tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { gConcat } from '../../src/base/bytes.ts'
import { sleep } from '../../src/base/time.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { dayOf, FETCH_ENTRY_SIZE, placeOf } from '../../src/wire/index.ts'
import { Boxes } from '../../relay/boxes.ts'
import { Caller, dial, keyOf, TestFileBox } from '../../relay/caller.ts'
import { startRelay, type Limits } from '../../relay/index.ts'
import { Store } from '../../relay/store.ts'
import type { Order as CallOrder } from './relay-calls.ts'
import type { Figures, Order } from './relay-clients.ts'
import type { Attack, Load } from './relay-load.ts'
import { heading, ms, quantile, row } from './table.ts'

/**
 * Paths are taken from the folder of this module, so the benchmark can be started from anywhere.
 */
const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))
const CLIENTS = 2000
const CONNECTIONS = 2 * CLIENTS
/**
 * Processes that share the work of the clients. Client, deposit and call counts are divided by it,
 * so they have to be multiples of it: 6000 deposits make 1500 for each.
 */
const CROWDS = 4
const SECONDS = 4
const BOUND_MS = 250
/** A late frame is silence: people notice from here on. */
const CALL_BOUND_MS = 50
const CALLS_AT_ONCE = 100
const TALK_SECONDS = 60
const ATTACKS: readonly Attack[] = [
  'acknowledgements', 'registrations', 'polls', 'reads of a file', 'lists of a file', 'deposits of chunks',
]
/**
 * Where `taskset` cannot be started, the relay runs unpinned and the rows speak of this machine
 * instead of one core.
 */
const isPinned = !spawnSync('taskset', ['-V']).error

heading('One relay')
const folder = await mkdtemp(join(tmpdir(), 'zelna-bench-'))
/**
 * Every process started goes in here, so that the `finally` below also ends those of a measurement
 * that threw halfway.
 */
const children: ChildProcess[] = []
try {
  await coreInit()
  await load()
  await writing('durable deposits', 'text', 6000, 'the bare store alone does')
  await writing('chunks of files', 'chunk', 1500, 'a plain copy on the same disk does')
  await attacks()
  await cursor()
  await calls()
  await growth()
} finally {
  for (const child of children) child.kill('SIGKILL')
  await rm(folder, { recursive: true })
}

/** A program on one core with all its threads, the last one: the others are for the clients. */
async function onOneCore(file: string, args: readonly string[]): Promise<{ child: ChildProcess; line: string }> {
  // Cores are counted from 0, so with eight of them the last is 7.
  const pin = isPinned ? ['taskset', '-c', String(cpus().length - 1)] : []
  const [command, ...rest] = [...pin, process.execPath, '--import', 'tsx', here(file), ...args]
  const child = spawn(command!, rest, { stdio: ['ignore', 'pipe', 'inherit'] })
  children.push(child)
  // The first line printed is the result: the address of a relay or an echo, or the figure of the
  // disk. Errors go straight to this terminal.
  const [line] = (await once(createInterface(child.stdout), 'line')) as [string]
  return { child, line }
}

/**
 * The name decides both the config file and the data folder, so each name gets a store of its own.
 * Port 0 lets the system choose, and the printed line tells where the relay listens.
 */
async function startOne(name: string, limits: Partial<Limits> = {}): Promise<{ child: ChildProcess; line: string }> {
  const config = join(folder, `${name}.json`)
  await writeFile(config, JSON.stringify({ data: join(folder, name), port: 0, limits }))
  return onOneCore('../../relay/main.ts', ['--config', config])
}

async function startLoad(load: Load): Promise<ChildProcess> {
  const child = fork(here('relay-load.ts'), { execArgv: ['--import', 'tsx'] })
  children.push(child)
  // The first word says that the child listens, the second that the load is in place. An attack is
  // running by then; a `lay` still waits for `go`.
  await wordOf(child)
  child.send(load)
  await wordOf(child)
  return child
}

function endAll(): void {
  for (const child of children.splice(0)) child.kill('SIGKILL')
}

/** What the relay confirms in a second, beside what the disk does without one. */
async function writing(name: string, what: 'text' | 'chunk', count: number, beside: string): Promise<void> {
  // The disk is measured to its end before the relay starts, so that the two do not compete for
  // it.
  const { line: alone } = await onOneCore('relay-disk.ts', [what, String(count), join(folder, `disk-${what}`)])
  const unlimited = 1e9
  // With the usual limits this would measure the limits: few connections carry all the deposits.
  const { child: relay, line } = await startOne(`laying-${what}`, { requestsPerSecond: unlimited, signatureChecksPerSecond: unlimited })
  const crowd = await Promise.all(Array.from({ length: CROWDS }, () => startLoad({ kind: 'lay', line, what, count: count / CROWDS })))
  // The entries are evaluated in order, so the clock starts after the processor time has been
  // read.
  const [cpu, since] = [await cpuOf(relay), performance.now()]
  await Promise.all(crowd.map((child) => {
    child.send('go')
    return wordOf(child)
  }))
  const took = (performance.now() - since) / 1000
  // Seconds of processor time by seconds passed: 1.5 s of work in 2 s is 75 %. Above 100 % is
  // possible where the relay is not pinned.
  const busy = ((await cpuOf(relay)) - cpu) / took
  row(`${name} a second`, String(Math.round(count / took)), `${beside} ${Math.round(Number(alone))}; the relay used ${Math.round(busy * 100)} % of its core`)
  endAll()
}

/** Frames of calls: beside a bare echo as long as there is room, and then as many as one core carries. */
async function calls(): Promise<void> {
  const links = join(folder, 'links')
  const start = async (name: string) => {
    const config = join(folder, `${name}.json`)
    await writeFile(config, JSON.stringify({ data: join(folder, name), port: 0, links }))
    return onOneCore('../../relay/main.ts', ['--config', config])
  }
  const [near, far, echo] = [await start('near'), await start('far'), await onOneCore('relay-echo.ts', [])]
  // The file can be written only now, since it holds the lines that both relays print once they
  // have their ports.
  await writeFile(links, `${near.line}\n${far.line}\n`)
  // Starts one process and gives it the orders one by one, each after the answer to the last. Only
  // the last answer is kept, so `talk` has to come last; without orders the process just stands
  // ready.
  const people = async (...orders: CallOrder[]) => {
    const child = fork(here('relay-calls.ts'), { execArgv: ['--import', 'tsx'] })
    children.push(child)
    await wordOf(child)
    let answer: unknown
    for (const order of orders) {
      child.send(order)
      answer = await wordOf(child)
    }
    return { child, waits: answer as number[] }
  }
  const talk: CallOrder = { kind: 'talk', seconds: TALK_SECONDS }
  const bare = quantile((await people({ kind: 'echo', address: echo.line, sockets: 2 }, talk)).waits, 0.99)
  row('a bare echo, 99 of 100 frames within', ms(bare))
  // The call starts at the near relay both times. Ending there too keeps it on one relay; ending
  // at the far one takes it over the bridge.
  for (const [name, to] of [['a call through one relay', near.line], ['a call over a bridge', far.line]] as const) {
    const { waits } = await people({ kind: 'call', from: near.line, to, calls: 1 }, talk)
    row(`${name}, 99 of 100 within`, ms(quantile(waits, 0.99)), `aim: at most ${ms(bare + 5)}`)
  }
  far.child.kill('SIGKILL')

  const crowd = await Promise.all(Array.from({ length: CROWDS }, () => people()))
  let carried = 0
  // Each round adds 25 calls in each of the four processes and counts those of earlier rounds as
  // still running, so the third stands for 300. Only a round that is too slow ends the loop.
  for (let calls = CALLS_AT_ONCE; ; calls += CALLS_AT_ONCE) {
    const tell = (order: CallOrder) => Promise.all(crowd.map(({ child }) => {
      child.send(order)
      return wordOf(child) as Promise<unknown>
    }))
    await tell({ kind: 'call', from: near.line, to: near.line, calls: CALLS_AT_ONCE / CROWDS })
    // Read after the new calls are set up, so that setting them up is not counted as the cost of
    // talking.
    const cpu = await cpuOf(near.child)
    const waits = (await tell({ kind: 'talk', seconds: SECONDS })).flat() as number[]
    const busy = ((await cpuOf(near.child)) - cpu) / SECONDS
    const slowest = quantile(waits, 0.99)
    row(`${calls} calls, 99 of 100 frames within`, ms(slowest), `${Math.round(busy * 100)} % of a core`)
    // Leaves before `carried` is raised: if 300 calls keep the bound and 400 do not, the answer is
    // 300. It stays 0 when the first round fails.
    if (slowest > CALL_BOUND_MS) break
    carried = calls
  }
  row(`calls that ${isPinned ? 'one core' : 'this machine'} carries`, String(carried), `99 of 100 frames within ${CALL_BOUND_MS} ms`)
  endAll()
}

/** An ordinary client polls while eight connections ask for what costs most, each within its limits. */
async function attacks(): Promise<void> {
  // The first round has no attack and gives the figure to compare with. Each round has a fresh
  // relay, so nothing laid by one attack slows the next.
  for (const by of [undefined, ...ATTACKS]) {
    const { line } = await startOne(`attack-${by ?? 'none'}`)
    if (by) await startLoad({ kind: 'attack', line, by })
    const caller = await Caller.connect(dial(line), keyOf(line))
    const entry = new TestFileBox().entry(keyOf(line))
    const waits: number[] = []
    // One poll at a time with 20 ms between them gives about 200 at most. With 100 or fewer, the
    // value for 99 of 100 is the slowest poll itself.
    for (const end = performance.now() + SECONDS * 1000; performance.now() < end;) {
      const since = performance.now()
      await caller.mail({ kind: 'Fetch', entries: gConcat(...Array.from({ length: 18 }, () => entry)), padTo: 2043 })
      waits.push(performance.now() - since)
      await sleep(20)
    }
    row(by ? `a poll amid ${by} from 8 connections` : 'a poll of a relay at rest', ms(quantile(waits, 0.99)),
      `99 of 100; the slowest ${ms(Math.max(...waits))}${by ? ', aim: 100 ms' : ''}`)
    endAll()
  }
}

/** One step of a reader through a mailbox that holds as many chunks as it may, near its end. */
async function cursor(): Promise<void> {
  // The relay runs inside this process and without a port, so the processor time read below covers
  // relay and reader together.
  const relay = await startRelay({ port: false, limits: { requestsPerSecond: 1e9, signatureChecksPerSecond: 1e9 } })
  const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
  const today = dayOf(Date.now())
  const cost = async (count: number, placesOnly: boolean): Promise<number> => {
    const box = new TestFileBox()
    for (let i = 0; i < count; i++) await caller.mail({ kind: 'Deposit', envelope: box.envelope(today, randomBytes(59_000)) })
    // The mailbox that holds chunks stands in the middle of 17; nothing was laid in the other
    // sixteen.
    const entries = gConcat(...Array.from({ length: 17 }, (_, i) => (i === 8 ? box : new TestFileBox()).entry(keyOf(relay.line))))
    // The list starts at the lowest place. In a full mailbox the read starts at ids of 0xf0, which
    // leaves about 60 of 1000 chunks if ids are spread evenly. The single chunk could lie before
    // that, so there the start is zero.
    const after = placesOnly ? new Uint8Array(18) : placeOf(today, new Uint8Array(16).fill(count > 1 ? 0xf0 : 0))
    let micros = Infinity
    for (let round = 0; round < 5; round++) {
      const before = process.cpuUsage()
      for (let i = 0; i < 200; i++) await caller.mail({ kind: 'Read', placesOnly, after, entries, padTo: 60_011 })
      const { user, system } = process.cpuUsage(before)
      // The least of five rounds counts, since whatever else this process does can only add to a
      // round.
      micros = Math.min(micros, (user + system) / 200)
    }
    return micros
  }
  const [full, single, list] = [await cost(1000, false), await cost(1, false), await cost(1000, true)]
  row('a chunk read by place from a full mailbox', `${full.toFixed(0)} µs`,
    `${single.toFixed(0)} µs from a mailbox with one chunk; the list of a full one ${list.toFixed(0)} µs; the reader's own work is in all`)
  await relay.stop()
}

async function load(): Promise<void> {
  const { child: relay, line } = await startOne('load')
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
  // The count is taken as the total a process holds, not as an addition: 500 in each of four makes
  // the 2000 clients.
  await tell({ kind: 'connect', line, clients: CLIENTS / CROWDS })
  const after = await memoryOf(relay)
  if (before && after) {
    // The warming connections are in `before` already, so 4000 − 800 = 3200 remain to share the
    // growth: 38,400 KB would be 12 KB for each.
    const each = (after - before) / (CONNECTIONS - 2 * 100 * CROWDS)
    row('memory of an idle connection', `${each.toFixed(1)} KB`, 'aim: 12 KB')
  }

  let served = 0
  // The same 2000 clients stay connected and a higher speed stands for more of them: speed 3 is
  // reported as 6000 clients.
  for (const speed of [1, 2, 3, 4, 5, 6]) {
    const cpuBefore = await cpuOf(relay)
    const figures = await tell({ kind: 'run', seconds: SECONDS, speed })
    const cpu = ((await cpuOf(relay)) - cpuBefore) / SECONDS
    const waits = figures.flatMap(({ polls }) => polls)
    const late = figures.reduce((sum, figure) => sum + figure.late, 0)
    const texts = figures.reduce((sum, figure) => sum + figure.texts, 0)
    // No answered poll at all counts as endlessly slow and ends the loop; `quantile` has no value
    // to give for an empty list.
    const slowest = waits.length ? quantile(waits, 0.99) : Infinity
    row(`${CLIENTS * speed} clients, 99 of 100 polls answered within`, ms(slowest),
      `${Math.round(waits.length / SECONDS)} polls and ${Math.round(texts / SECONDS)} texts a second, ${Math.round(cpu * 100)} % of a core`)
    if (late || slowest > BOUND_MS) break
    served = CLIENTS * speed
  }
  row(`clients that ${isPinned ? 'one core' : 'this machine'} serves`, String(served), `aim: 2000, 99 of 100 polls within ${BOUND_MS} ms`)
  endAll()
}

/** The next message of a child, or a failure when it ends first. */
async function wordOf(child: ChildProcess): Promise<Figures> {
  // A child killed later still rejects this promise, but the race has taken it up, so no unhandled
  // rejection comes of it.
  const ended = once(child, 'exit').then(() => Promise.reject(new Error('the clients of the measurement ended')))
  const [word] = (await Promise.race([once(child, 'message'), ended])) as [Figures]
  return word
}

/** KB; nothing where the system does not tell. */
async function memoryOf({ pid }: ChildProcess): Promise<number | undefined> {
  await sleep(1000)
  const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
  // Without a match the number is NaN, which becomes undefined, and the row about memory is left
  // out.
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) || undefined
}

/** Seconds of work by all its threads. */
async function cpuOf({ pid }: ChildProcess): Promise<number> {
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
  // The name of the program stands in parentheses and may hold spaces, so fields are counted from
  // behind the last one. Fields 11 and 12 are then user and system time in ticks, a hundred a
  // second: 250 and 50 make 3 s. Without the file the result is 0.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  return (Number(fields[11]) + Number(fields[12])) / 100 || 0
}

async function growth(): Promise<void> {
  const today = dayOf(Date.now())
  const data = join(folder, 'growth')
  let kept = 0
  for (const size of [10_000, 100_000, 1_000_000]) {
    const store = await Store.open(join(data, 'mail'))
    const boxes = await Boxes.open(store, 'm', 1)
    // `kept` lives on between sizes, so the second adds 90,000 envelopes to the 10,000 there.
    // Sizes have to be multiples of 5000 to be met exactly.
    for (; kept < size; kept += 5000) {
      await Promise.all(Array.from({ length: 5000 }, () => {
        const bytes = randomBytes(200)
        return boxes.put({
          box: bytes.slice(0, 16), id: bytes.slice(16, 32), bytes, day: today, until: today + 30, mark: bytes.slice(32, 48),
        })
      }))
    }
    // The relay opens the same data next, so the store is closed first; for the same reason the
    // relay is stopped before the next size.
    await store.close()

    const since = performance.now()
    const relay = await startRelay({ data, port: false, limits: { requestsPerSecond: 1e9 } })
    const startMs = performance.now() - since
    const caller = await Caller.connect(relay.connect(), keyOf(relay.line))
    // Built before the clock runs, so that making random entries is not counted as polling.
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
