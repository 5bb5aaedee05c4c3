/** Relays of one network that share a process: each process more takes 100 MB. Prints a line for each. */
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { follow, startRelay } from '../relay/index.ts'

const text = { type: 'string' } as const
const { values: { data = '', port, first, count, ...shared } } = parseArgs({ options: { data: text, port: text, first: text, count: text, links: text, genesis: text } })
const log = (line: string) => console.error(line)
const relays = await Promise.all(Array.from({ length: Number(count) }, (_, i) => {
  const folder = `relay-${Number(first) + i}`
  return startRelay({ data: join(data, folder), port: Number(port) && Number(port) + i, name: `${folder.replace('relay-', 'r')}.localhost`, log })
}))
for (const { line } of relays) console.log(line)
for (const relay of relays) await follow(shared, relay, log)
process.on('SIGTERM', () => void Promise.all(relays.map((relay) => relay.stop())).finally(() => process.exit(0)))
