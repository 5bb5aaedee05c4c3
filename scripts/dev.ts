/** `npm run dev`: the page from its sources with hot reload, beside relays of its own. The gallery of all pieces is /gallery. */
import { createServer } from 'vite'
import { knownNames } from './checkpoint.ts'
import { flagsFor } from './flags.ts'
import { NETWORK, networkPorts, startRelays } from './relays.ts'
import { freePorts, onEnd, port } from './setting.ts'
import { sourcePage } from './source-page.ts'

const pagePort = port('PORT', 5173)
const relayPort = port('RELAY_PORT', 9099)
await freePorts([['PORT', pagePort], ...networkPorts(relayPort)])
const relays = await startRelays(process.env.DATA ?? 'data', relayPort, NETWORK)
const server = await createServer({
  plugins: [sourcePage(flagsFor(relays.lines), await knownNames(relays.genesis!, relays.lines))],
  server: { port: pagePort, strictPort: true },
})
await server.listen()
onEnd(() => Promise.allSettled([server.close(), relays.stop()]))
console.log(`Zelna from its sources: http://localhost:${pagePort}`)
