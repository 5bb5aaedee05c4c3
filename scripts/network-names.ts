/** People who take a hundred names a minute of the registry in `network.ts`, in a process of their own: others measure meanwhile. */
import { readFile } from 'node:fs/promises'
import { sleep } from '../src/base/time.ts'
import { coreInit, randomBytes } from '../src/core/index.ts'
import { keyOf } from '../relay/caller.ts'
import { claimOf, NamesCaller, type Network } from '../relay/names/network.fixture.ts'

const CLAIM_EVERY_MS = 600
const LOOK_MS = 3000

const [file = '', ...lines] = process.argv.slice(2)
await coreInit()
const network = {
  relays: lines.map((line) => ({ line })), keys: lines.map((line) => ({ publicKey: keyOf(line) })), genesis: new Uint8Array(await readFile(file)),
  now: () => Math.floor(Date.now() / 1000),
} as unknown as Network
const random = (): number => Math.floor(Math.random() * lines.length)
const people = await Promise.all([0, 1, 2, 3].map(() => NamesCaller.connect(network, random())))
/** From the claim until its owner can prove the name, in seconds. */
const waits: number[] = []
process.on('message', () => process.send!(waits))

async function take(caller: NamesCaller): Promise<void> {
  await caller.head()
  const claim = claimOf({ index: randomBytes(32), recordKey: randomBytes(32) }, caller, network.now())
  const laid = performance.now()
  await Promise.all([random(), random(), random()].map((to) => caller.push(to, claim.thing)))
  for (;;) {
    await sleep(LOOK_MS)
    await caller.head()
    const proven = await caller.lookup(random(), claim.name).catch(() => undefined)
    if (proven?.state) return void waits.push((performance.now() - laid) / 1000)
  }
}

for (let i = 0; ; i++) {
  void take(people[i % people.length]!).catch(() => {})
  await sleep(CLAIM_EVERY_MS)
}
