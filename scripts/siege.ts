/**
 * Seven relays with their usual limits, and one address that does its worst at all of them: sealed cells, mail to nobody, queues that
 * never were, junk in somebody's requests, questions, answers that it does not read. Beside it friends write who have no relay in
 * common. `npx tsx scripts/siege.ts 5` attacks for five minutes and takes ten; with `liar` one of the relays itself attacks the six others. It fails
 * when anything of a friend's takes more than twice as long as before, or is refused at the end.
 */
import { fork, spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { hex } from '../src/base/bytes.ts'
import { sleep } from '../src/base/time.ts'
import { grind } from '../src/core/binding.ts'
import { account_address, account_new, coreInit, intro_sign, randomBytes } from '../src/core/index.ts'
import { openRequest, requestKeys, requestToSign, rowId, sealDrain, sealRequest, T0, TRIAL_WORK, writeGenesis } from '../src/registry/index.ts'
import { dayOf, decode, QUEUE_WORK_MOST } from '../src/wire/index.ts'
import { drainAnswer, query, type Query } from '../src/wire/names/index.ts'
import { Caller, dial, keyOf, TestMailbox, TestQueue } from '../relay/caller.ts'
import { relayKeys } from '../relay/keys.ts'
import { NamesCaller } from '../relay/names/network.fixture.ts'
import { heading, ms, quantile, row } from './bench/table.ts'

const MANY = 7
const FIRST_PORT = Number(process.env.RELAY_PORT ?? 9200)
const TURN_MS = 30_000
const [minutes, hasLiar] = [Number(process.argv[2] ?? 5), process.argv[3] === 'liar']
/** The others are friends' relays. */
const HONEST = hasLiar ? MANY - 1 : MANY

await coreInit()
const home = await mkdtemp(join(tmpdir(), 'zelna-siege-'))
const children: ChildProcess[] = []
const random = (below: number) => Math.floor(Math.random() * below)
const twoOf = (below: number): [number, number] => {
  const one = random(below)
  return [one, (one + 1 + random(below - 1)) % below]
}

const folders = Array.from({ length: MANY }, (_, at) => join(home, `${at}`))
for (const folder of folders) await mkdir(folder)
const keys = await Promise.all(folders.map((folder) => relayKeys(folder, true, randomBytes, () => {})))
const lines = keys.map(({ publicKey }, at) => `ws://127.0.0.1:${FIRST_PORT + at}?key=${hex(publicKey)}`)
const [links, genesisFile] = [join(home, 'links'), join(home, 'genesis')]
const genesis = writeGenesis({
  now: Date.now() / 1000, work: TRIAL_WORK,
  stations: keys.map(({ publicKey, vote }, at) =>
    ({ key: publicKey, voteKey: vote.publicKey, operator: `${at}`, host: '127.0.0.1', port: FIRST_PORT + at, keepMailDays: 30 })),
})
await writeFile(links, lines.map((line, at) => `${line} operator${at}`).join('\n'))
await writeFile(genesisFile, genesis)

const slowerBy = ([worked = 0, waited = 0]: number[]): number => (worked + waited) / worked

/** People, each at an address of their own. */
let people = 0
const address = () => ({ 'x-forwarded-for': `203.0.113.${(++people % 250) + 1}` })
const connect = async (at: number) => {
  const caller = await Caller.connect(dial(lines[at]!, address()), keyOf(lines[at]!))
  await caller.ask({ kind: 'Hello', anonymous: true })
  return caller
}
const until = async <T>(ask: () => Promise<T | undefined>): Promise<T> => {
  for (const end = performance.now() + 120_000; performance.now() < end; await sleep(50)) {
    const found = await ask()
    if (found !== undefined) return found
  }
  throw new Error('never came')
}

const kinds = ['texts', 'first texts', 'calls for help', 'requests by name'] as const
type Kind = (typeof kinds)[number]
interface Seen { waits: number[]; refused: number; lost: number }
const nothing = (): Record<Kind, Seen> => Object.fromEntries(kinds.map((kind) => [kind, { waits: [], refused: 0, lost: 0 }])) as never
/** Gives something to one relay after the other, until one takes it. */
type Lay = (give: (at: number) => Promise<boolean>, from: number) => Promise<void>
let seen = nothing()
let isOver = false

/** A friend does the same again and again. Whatever one relay refuses goes to the next, as from a client. */
async function goOn(kind: Kind, pauseMs: number, step: (lay: Lay) => Promise<void>): Promise<void> {
  while (!isOver) {
    const into = seen[kind]
    let since = performance.now()
    try {
      await step(async (give, from) => {
        since = performance.now()
        for (let at = from; !(await give(at % HONEST)); at++) {
          into.refused++
          if (at - from > 20) throw new Error('refused everywhere')
        }
      })
      into.waits.push(performance.now() - since)
    } catch (error) {
      if (isOver) return
      console.log(`${kind}: ${(error as Error).message}`)
      into.lost++
    }
    await sleep(pauseMs)
  }
}

try {
  await Promise.all(folders.map(async (folder, at) => {
    const own = ['--data', folder, '--port', `${FIRST_PORT + at}`, '--name', '127.0.0.1', '--links', links, '--genesis', genesisFile]
    // A liar's people have no limits.
    const relay = spawn(process.execPath, ['scripts/run.mjs', '../relay/main', ...own, ...(at < HONEST ? ['--proxy'] : [])], {
      cwd: fileURLToPath(new URL('..', import.meta.url)), stdio: ['ignore', 'pipe', process.env.LOG ? 'inherit' : 'ignore'],
    })
    children.push(relay)
    await once(relay.stdout!, 'data')
  }))
  const callers = await Promise.all(lines.slice(0, HONEST).map((_, at) => connect(at)))
  const network = { relays: lines.map((line) => ({ line })), keys, genesis, now: () => Math.floor(Date.now() / 1000) }
  const entries = await Promise.all(callers.map((_, at) => NamesCaller.connect(network, at, address())))
  console.log('The registry begins…')
  await Promise.all(entries.map((entry) => entry.linked()))

  const queues = await Promise.all(callers.map(async (caller, at) => {
    const queue = new TestQueue(keyOf(lines[at]!))
    await caller.ask(queue.register())
    return queue
  }))
  const anna = requestKeys(randomBytes(32), { bits: 0, notAfter: T0 + 1e8 })
  await sleep(10_000)

  const text = async (lay: Lay) => {
    const [from, to] = twoOf(HONEST)
    const box = new TestMailbox()
    const read = async () => {
      const answer = await callers[to]!.mail({ kind: 'Fetch', entries: box.entry(keyOf(lines[to]!)), padTo: 2043 })
      return answer.kind === 'Fetched' && answer.envelopes.length ? true : undefined
    }
    await read()
    await sleep(1000)
    const envelope = box.envelope(dayOf(Date.now()), randomBytes(600))
    await lay(async (at) => (await callers[at]!.mail({ kind: 'Deposit', envelope })).kind === 'Ok', from)
    await until(read)
  }
  /** Whatever one of them takes out of a queue another may wait for. */
  const read = new Set<string>()
  const letter = (bits: number) => async (lay: Lay) => {
    const [from, to] = twoOf(HONEST)
    const queue = queues[to]!
    const body = randomBytes(3000)
    const request = queue.deposit(body, { bits })
    await lay(async (at) => (await callers[at]!.ask(request)).kind === 'Ok', from)
    await until(async () => {
      const answer = await callers[to]!.ask(queue.fetch(16_384))
      if (answer.kind === 'Envelopes') for (const one of answer.envelopes) read.add(hex(one.subarray(16, 32)))
      return read.has(hex(body.subarray(0, 16))) || undefined
    })
  }
  const stranger = account_new()
  const done: Uint8Array[] = []
  const ask = async (lay: Lay) => {
    const [from, to] = twoOf(HONEST)
    const word = hex(randomBytes(8))
    const signed = requestToSign(anna.cap, account_address(stranger), word, network.now())
    const sealed = sealRequest(anna.cap, signed, intro_sign(stranger, signed), network.now(), 21)
    const request = decode(query, sealed.finish(grind(sealed.work, sealed.bits, 0, 2 ** 28)!)) as Query
    await lay(async (at) => {
      const answer = await entries[at]!.push((at + 1) % HONEST, request)
      return typeof answer !== 'number' && answer.every((byte) => byte === 0)
    }, from)
    await until(async () => {
      if (read.has(word)) return true
      const reader = (to + 2) % HONEST
      const answer = await entries[to]!.call(reader, sealDrain(anna, rowId({ key: keys[reader]!.publicKey }), network.now(), 0, done.splice(0, 8)))
      if (typeof answer === 'number' || answer.length === 2) return undefined
      const { requests } = decode(drainAnswer, answer)
      done.push(...requests.map(({ id }) => id.slice()))
      for (const one of requests) read.add(openRequest(anna, one.request.slice(), network.now())?.text ?? '')
      return read.has(word) || undefined
    })
  }
  const friends = [
    ...Array.from({ length: 6 }, () => goOn('texts', 500, text)), ...Array.from({ length: 3 }, () => goOn('first texts', 1000, letter(14))),
    goOn('calls for help', 1000, letter(QUEUE_WORK_MOST)), ...Array.from({ length: 2 }, () => goOn('requests by name', 1000, ask)),
  ]
  const attacker = fork(fileURLToPath(new URL('siege-attack.ts', import.meta.url)), [
    hex(anna.drain.key), genesisFile, hasLiar ? folders[HONEST]! : '', ...lines], { execArgv: ['--import', 'tsx'] })
  const pids = [process.pid, ...children.map(({ pid }) => pid!)]
  children.push(attacker)
  const tell = async (word: string) => {
    attacker.send(word)
    return ((await once(attacker, 'message')) as [Record<string, number>])[0]
  }
  /** Of relays and friends: how long they worked, and how long they stood in line for a core of this machine. */
  const measured = async () => {
    const all = await Promise.all(pids.map(async (pid) => (await readFile(`/proc/${pid}/schedstat`, 'utf8').catch(() => '1 0')).split(' ').map(Number)))
    return all.reduce(([worked, waited], [one = 0, other = 0]) => [worked! + one, waited! + other], [0, 0])
  }
  const crowding = { calm: [0, 0], siege: [0, 0] }
  const during = async (when: keyof typeof crowding, length: number) => {
    const before = await measured()
    await sleep(length)
    const now = await measured()
    crowding[when] = crowding[when].map((sum, at) => sum + now[at]! - before[at]!)
  }
  // In turns, so that whatever else this machine does falls on both alike.
  const [calm, siege] = [nothing(), nothing()]
  let did: Record<string, number> = {}
  for (let minute = 0; minute < minutes; minute++) {
    seen = calm
    await during('calm', TURN_MS)
    await tell('go')
    seen = siege
    await during('siege', 2 * TURN_MS)
    did = await tell('rest')
  }
  const after = seen = nothing()
  await sleep(TURN_MS)
  isOver = true
  for (const caller of callers) caller.close()
  for (const entry of entries) entry.close()
  await Promise.allSettled(friends)

  heading(`${minutes} minutes of ${hasLiar ? 'a relay that attacks six others' : 'one address against seven relays'}`)
  for (const [what, count] of Object.entries(did)) row(`attacker: ${what}`, String(count))
  // Each relay has a machine of its own in truth, and the attacker too. Here they stand in each other's way.
  const slower = { calm: slowerBy(crowding.calm), siege: slowerBy(crowding.siege) }
  const workOf = ([worked = 0]: number[], turns: number) => `${Math.round(worked / (turns * minutes * TURN_MS * 1e4))} %`
  row('relays and friends together work', workOf(crowding.siege, 2), `of a core; ${workOf(crowding.calm, 1)} before`)
  row('this machine was slower for everybody', `${slower.calm.toFixed(1)} times`, `meanwhile ${slower.siege.toFixed(1)} times`)
  let isFine = true
  for (const kind of kinds) {
    for (const [when, { [kind]: { waits, refused, lost } }] of [['before', calm], ['meanwhile', siege], ['after', after]] as const) {
      row(`${kind} ${when}`, waits.length ? ms(quantile(waits, 0.5)) : 'none', `9 of 10 ${waits.length ? ms(quantile(waits, 0.9)) : '-'}; ${waits.length} came, ${refused} times another relay, ${lost} lost`)
    }
    // Nobody feels a fifth of a second.
    const [before, meanwhile] = [quantile(calm[kind].waits, 0.5) / slower.calm, quantile(siege[kind].waits, 0.5) / slower.siege]
    row(`${kind} on machines of their own, half within`, ms(meanwhile), `${ms(before)} before; aim: twice that at most`)
    isFine &&= meanwhile <= 2 * before + 200 && !siege[kind].lost && !after[kind].lost && !after[kind].refused
  }
  console.log(isFine ? 'Nobody was kept from writing.' : 'Friends were kept from writing.')
  process.exitCode = isFine ? 0 : 1
} finally {
  isOver = true
  for (const one of children) one.kill('SIGKILL')
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
}
process.exit()
