/**
 * `npm start`: a network of relays and the page, as operators would run them, on this machine alone. With `--shell` and its name the
 * page also opens inside a shell.
 */
import { join } from 'node:path'
import { messageOf } from '../src/base/errors.ts'
import { knownNames } from './checkpoint.ts'
import { deployPage } from './deploy.ts'
import { flagsFor } from './flags.ts'
import { NETWORK, networkPorts, startRelays } from './relays.ts'
import { servePage } from './serve.ts'
import { freePorts, onEnd, Plain, port } from './setting.ts'

const pagePort = port('PORT', 8080)
const relayPort = port('RELAY_PORT', 9099)
const data = process.env.DATA ?? 'data'
const [option, shell = ''] = process.argv.slice(2)
const shells = option === undefined ? undefined : await import('../shells/open.ts')
if (shells && (option !== '--shell' || !Object.hasOwn(shells.SHELLS, shell))) {
  throw new Plain(`npm start takes nothing, or -- --shell ${Object.keys(shells.SHELLS).join(' | ')}`)
}
await freePorts([['PORT', pagePort], ...networkPorts(relayPort)])

const relays = await startRelays(data, relayPort, NETWORK)
onEnd(relays.stop)

const folder = join(data, 'page')
try {
  const { overlay, table } = shells?.overlayOf(relays.lines) ?? {}
  await deployPage(folder, flagsFor(relays.lines, { ...(table && { ZELNA_YGG_RELAYS: table }), ...process.env }), { names: knownNames(relays.genesis!, relays.lines) })
  await servePage(folder, pagePort, { packs: true })
  const url = `http://localhost:${pagePort}`
  console.log(`Zelna is ready: ${url}`)
  shells?.openShell(shell, url, join(data, shell), overlay!).catch((error: unknown) => console.error('Zelna: the shell:', messageOf(error)))
} catch (error) {
  await relays.stop()
  throw error
}
