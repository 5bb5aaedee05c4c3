/** Some of the relays of `network.ts`, in a process of their own: a hundred in one would have one core among them. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { startRelay } from '../relay/index.ts'

export type Order = { kind: 'link'; lines: readonly string[] } | { kind: 'names'; genesis: string } | { kind: 'work' } | { kind: 'stop'; count: number }

const [home, first, count] = [process.argv[2]!, Number(process.argv[3]), Number(process.argv[4])]
const relays = await Promise.all(Array.from({ length: count }, (_, at) =>
  startRelay({ data: join(home, String(first + at)), limits: { requestsPerSecond: 1e9 } })))

/** Every order has one answer; that to `work` is the seconds of work since the last one. */
let before = process.cpuUsage()
process.on('message', async (order: Order) => {
  let answer: unknown = 'done'
  if (order.kind === 'link') for (const relay of relays) await relay.link(order.lines)
  else if (order.kind === 'names') {
    const genesis = new Uint8Array(await readFile(order.genesis))
    for (const relay of relays) await relay.names(genesis)
  } else if (order.kind === 'stop') await Promise.all(relays.splice(0, order.count).map((relay) => relay.stop()))
  else {
    const { user, system } = process.cpuUsage(before)
    before = process.cpuUsage()
    answer = (user + system) / 1e6
  }
  process.send!(answer)
})
process.send!(relays.map(({ line }) => line))
