/** `npm start`: three relays and the page, as an operator would run them, on this machine alone. */
import { join } from 'node:path'
import { deployPage } from './deploy.ts'
import { flagsFor } from './flags.ts'
import { startRelays } from './relays.ts'
import { servePage } from './serve.ts'
import { freePorts, onEnd, port } from './setting.ts'

const pagePort = port('PORT', 8080)
const relayPort = port('RELAY_PORT', 9099)
const data = process.env.DATA ?? 'data'
await freePorts([['PORT', pagePort], ...[0, 1, 2].map((at) => ['RELAY_PORT', relayPort + at] as const)])

const relays = await startRelays(data, relayPort)
onEnd(relays.stop)

const folder = join(data, 'page')
try {
  await deployPage(folder, flagsFor(relays.lines))
  await servePage(folder, pagePort)
  console.log(`Zelna is ready: http://localhost:${pagePort}`)
} catch (error) {
  await relays.stop()
  throw error
}
