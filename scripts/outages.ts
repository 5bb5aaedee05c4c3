/**
 * `npx tsx scripts/outages.ts` lets seven relays, each a process of its own, keep a registry of names while two lose their power, the
 * network falls apart, an old folder is put back and one begins on an empty disk. Meanwhile names are taken without a pause. It
 * takes some fifteen minutes. No name that anybody was shown may move, and new ones come again within five minutes.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { cp, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { hex } from '../src/base/bytes.ts'
import { sleep } from '../src/base/time.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { TRIAL_WORK, writeGenesis } from '../src/registry/index.ts'
import { relayKeys } from '../relay/keys.ts'
import { claimOf, NamesCaller, type Network, type TestClaim } from '../relay/names/network.fixture.ts'
import { onEnd } from './setting.ts'

const MANY = 7
const FIRST_PORT = 9600
const CLAIM_EVERY_MS = 5000
const LONGEST_S = 300

await coreInit()
const home = await mkdtemp(join(tmpdir(), 'zelna-outages-'))
const folder = (i: number) => join(home, `relay-${i}`)
const place = (name: string) => join(home, name)
const all = Array.from({ length: MANY }, (_, i) => i)
const keys = await Promise.all(all.map(async (i) => {
  await mkdir(folder(i))
  return relayKeys(folder(i), true, randomBytes, () => {})
}))
const lines = keys.map(({ publicKey }, i) => `ws://r${i}.localhost:${FIRST_PORT + i}?key=${hex(publicKey)}`)
const genesis = writeGenesis({
  now: Date.now() / 1000, work: TRIAL_WORK,
  stations: keys.map(({ publicKey, vote }, i) =>
    ({ key: publicKey, voteKey: vote.publicKey, operator: `${i}`, host: `r${i}.localhost`, port: FIRST_PORT + i, keepMailDays: 30 })),
})
await writeFile(place('genesis'), genesis)

/**
 * Whoever is in this map counts as up: visits draw their entry from it, and claims and lookups
 * their targets, so it has to change together with the processes.
 */
const running = new Map<number, ChildProcess>()
/** Its links file names only those that it may reach. */
const link = (i: number, others: readonly number[]) => writeFile(place(`links-${i}`), others.map((other) => lines[other]).join('\n'))
function start(i: number): void {
  // Each pair becomes two arguments, so port 9603 is passed as --port 9603. The data folder is the
  // one that already holds the keys, which keeps the relay the one that genesis and links name.
  const words = Object.entries({ data: folder(i), port: FIRST_PORT + i, name: `r${i}.localhost`, links: place(`links-${i}`), genesis: place('genesis') })
  const child = spawn(process.execPath, ['--import', 'tsx', fileURLToPath(new URL('../relay/main.ts', import.meta.url)), ...words.flatMap(([name, value]) => [`--${name}`, `${value}`])],
    { stdio: ['ignore', 'ignore', 'pipe'] })
  createInterface(child.stderr).on('line', (line) => { if (!/linked to/.test(line)) console.log(`  relay ${i}: ${line}`) })
  running.set(i, child)
}
/**
 * The relay must be running. It leaves the map first, so that no new visit picks a dying process.
 * SIGKILL cannot be caught, so nothing is flushed or closed on the way out, and the wait for the
 * exit frees folder and port for what follows.
 */
async function kill(i: number): Promise<void> {
  const child = running.get(i)!
  running.delete(i)
  const gone = new Promise((resolve) => child.once('exit', resolve))
  child.kill('SIGKILL')
  await gone
}
const end = async (): Promise<void> => {
  for (const i of [...running.keys()]) await kill(i)
  await rm(home, { recursive: true, force: true })
}
onEnd(end)
// Also when a name moved, or none came.
process.once('exit', () => { for (const child of running.values()) child.kill('SIGKILL') })

/**
 * The cast hides from the type checker which fields are absent here. If NamesCaller or claimOf
 * come to need another one, only a run will tell.
 */
const network = { relays: lines.map((line) => ({ line })), keys, genesis, now: () => Math.floor(Date.now() / 1000) } as unknown as Network

// People who take names, and look at those that they were shown

const shown: { claim: TestClaim; since: number }[] = []
/**
 * Claims that got a receipt but were not yet seen in a lookup. The moment is in milliseconds,
 * while the list of times below holds seconds.
 */
const waiting: { claim: TestClaim; since: number }[] = []
const times: number[] = []
let isOver = false
let serial = 0
const draw = <T>(from: readonly T[]): T => from[Math.floor(Math.random() * from.length)]!
/**
 * Failure and lateness both give undefined, so callers have one case to handle. The work itself is
 * not stopped, and if it fails after the time is up, that is still caught.
 */
const within = <T>(work: Promise<T>, ms: number): Promise<T | undefined> => Promise.race([work.catch(() => undefined), sleep(ms).then(() => undefined)])

/** A visit of somebody new, through one of the relays that run. */
async function visit<T>(use: (caller: NamesCaller, entry: number) => Promise<T>, among = [...running.keys()]): Promise<T | undefined> {
  const entry = draw(among)
  const caller = await within(NamesCaller.connect(network, entry), 3000)
  if (!caller) return undefined
  try {
    return await within(use(caller, entry), 15_000)
  } finally {
    caller.close()
  }
}

async function claims(): Promise<void> {
  while (!isOver) {
    await sleep(CLAIM_EVERY_MS)
    const number = ++serial
    // Not awaited: a slow or cut-off visit must not hold up the next claim, so several may be
    // under way at once.
    void visit(async (caller, entry) => {
      await caller.head()
      const name = { index: randomBytes(32), recordKey: randomBytes(32) }
      const claim = claimOf(name, caller, network.now())
      // Up to three running relays other than the entry, in chance order. The entry only passes
      // the claim on.
      const receivers = all.filter((i) => i !== entry && running.has(i)).sort(() => Math.random() - 0.5).slice(0, 3)
      const receipts = await Promise.all(receivers.map((to) => within(caller.push(to, claim.thing), 9000)))
      // One receipt of more than two bytes is enough. Relays that failed or were late gave
      // undefined and drop out here.
      if (receipts.some((receipt) => receipt instanceof Uint8Array && receipt.length > 2)) waiting.push({ claim, since: Date.now() })
      return number
    })
  }
}

/** What a client was shown it may count on. */
async function looks(): Promise<void> {
  while (!isOver) {
    await sleep(1000)
    // Goes through a copy, because claims are added during the lookups and found ones are taken
    // out. A name without a state stays for the next round.
    for (const one of [...waiting]) {
      const proven = await visit((caller, entry) => caller.lookup(draw(all.filter((i) => i !== entry && running.has(i))), one.claim.name))
      if (!proven?.state) continue
      waiting.splice(waiting.indexOf(one), 1)
      shown.push(one)
      times.push((Date.now() - one.since) / 1000)
    }
  }
}

/** Seconds until a name that was claimed after this moment is there. */
async function recovers(what: string): Promise<void> {
  const since = Date.now()
  for (;;) {
    // The moment of a claim is when its receipts were in. If those came 4 s after the start here
    // and a lookup showed the name at 40 s, this prints about 40, while the list of times gets 36.
    const fresh = shown.find((one) => one.since > since)
    const took = (Date.now() - since) / 1000
    if (fresh) return console.log(`${what}: names again after ${took.toFixed(0)} s`)
    if (took > LONGEST_S) throw new Error(`${what}: no name for ${LONGEST_S} s`)
    await sleep(500)
  }
}

/**
 * Asks each relay for each shown name, by way of another relay. It counts answers, not names: one
 * name missing at two relays adds two. A relay that gives no answer adds nothing.
 */
async function judge(): Promise<void> {
  let moved = 0
  for (const { claim } of shown) {
    for (const relay of all) {
      const proven = await visit((caller) => caller.lookup(relay, claim.name), all.filter((i) => i !== relay && running.has(i)))
      if (!proven) continue
      if (!proven.state || hex(proven.state.ownerKeyHash) !== hex(claim.owner.hash)) moved++
    }
  }
  // The numeric comparison matters, since a plain sort would put 10 before 9. Of five times the
  // third is printed, of four also the third.
  const sorted = [...times].sort((a, b) => a - b)
  console.log(`${shown.length} names shown, ${moved} answers with another owner or none; half of them came within ${sorted[Math.floor(sorted.length / 2)]?.toFixed(0)} s`)
  if (moved) throw new Error('a name moved')
}

// The links files come before the first start, since each relay is given the path of its own.
for (const i of all) await link(i, all)
for (const i of all) start(i)
void claims()
void looks()
await recovers('a network begins')
await sleep(60_000)

console.log('two relays lose their power')
await Promise.all([5, 6].map(kill))
await recovers('two of seven away')
// Taken now, so that the copy lacks the names that are claimed from here until it is put back.
await cp(folder(3), place('old'), { recursive: true })
await sleep(60_000)
for (const i of [5, 6]) start(i)
await recovers('both are back')

console.log('three relays are cut off from four, for two minutes')
// The comparisons bind before the equality, so relay 1 keeps 0, 1 and 2, and relay 5 keeps 3 to 6.
// Nobody is restarted: the cut depends on running relays taking up the changed file.
for (const i of all) await link(i, all.filter((other) => other < 3 === i < 3))
await sleep(120_000)
for (const i of all) await link(i, all)
await recovers('the halves are one again')

console.log('one relay gets the folder that it had some minutes ago')
await kill(3)
// Copying over the folder would leave newer files among the old ones, so it goes first, and only
// once its process is dead.
await rm(folder(3), { recursive: true })
await cp(place('old'), folder(3), { recursive: true })
start(3)
await recovers('an old folder is back')

console.log('one relay begins on an empty disk, with nothing but its key')
await kill(4)
for (const name of await readdir(folder(4))) if (name !== 'relay.key') await rm(join(folder(4), name), { recursive: true })
start(4)
await recovers('a new machine')
await sleep(60_000)
isOver = true
// Relays and folders are cleared away whether or not a name moved. If one did, the error goes on
// from here and the exit with 0 is not reached.
await judge().finally(end)
process.exit(0)
