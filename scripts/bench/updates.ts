/** How fast a release comes over relays, beside what the lines to them carry, and how long a chat's request takes meanwhile. */
import { generateKeyPairSync, randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startRelay, type Relay } from '../../relay/index.ts'
import { publish } from '../../shells/publish.ts'
import { Updater } from '../../shells/updater.ts'
import { sleep } from '../../src/base/time.ts'
import { nupPollVersion, relays } from '../../src/net/index.ts'
import { nupStartDownload } from '../../src/updater/download/pump.ts'
import { plugUpdater } from '../../src/updater/native.ts'
import { nupCheckNow } from '../../src/updater/offer.ts'
import { nup } from '../../src/updater/state.ts'
import { narrow, type Narrow, type Width } from '../../test/narrow.ts'
import { publicHalf } from '../release.ts'
import { openClient } from './client.ts'
import { heading, median, ms, row } from './table.ts'

const SIZE = 40
const MIB = 2 ** 20
/**
 * Together these lines carry 4.25 MiB a second, so 40 MiB cannot arrive in less than about 9.4
 * seconds.
 */
const WIDTHS: Width[] = [{ bytesPerSecond: 2 * MIB, roundMs: 40 }, { bytesPerSecond: 2 * MIB, roundMs: 40 }, { bytesPerSecond: MIB / 4, roundMs: 250 }]

const home = mkdtempSync(join(tmpdir(), 'zelna-updates-'))
const key = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }) as string
const file = randomBytes(SIZE * MIB)
// The private half of the key goes to the release here and the public half to the updater below.
// Both have to come from the same pair.
publish(join(home, 'release'), key, { seq: 1, version: '99.0.0' }, { windows: file })
const servers: Relay[] = []
const ways: Narrow[] = []
for (const [at, width] of WIDTHS.entries()) {
  // Each relay keeps its own data, while all of them read the one release folder.
  servers.push(await startRelay({ data: join(home, `r${at}`), name: 'localhost', releases: join(home, 'release') }))
  // The client is given only the narrowed lines, never a relay's own, so its traffic meets the
  // limits above.
  ways.push(await narrow(servers[at]!.line, width))
}

const updater = new Updater(join(home, 'machine'), 'windows', publicHalf(key))
plugUpdater({
  platform: 'windows',
  status: async () => updater.status(),
  offer: async (json, signature) => updater.offer(Buffer.from(json), Buffer.from(signature)),
  table: async (table) => updater.table(Buffer.from(table)),
  chunk: async (chunk, at) => updater.chunk(Buffer.from(chunk), at),
  finish: async () => updater.finish(),
  // The run ends when the release is ready. An install is answered as cancelled, so this machine
  // is not changed.
  install: async () => ({ error: 'cancelled' }),
  clear: async () => updater.clear(),
})

/** The middle one of the requests at a fast relay. */
async function asked(until: () => boolean): Promise<number> {
  const waits: number[] = []
  while (!until()) {
    const at = performance.now()
    await nupPollVersion(relays[0]!)
    waits.push(performance.now() - at)
    await sleep(100)
  }
  return median(waits)
}

try {
  await openClient(ways.map(({ line }) => line))
  heading(`A release of ${SIZE} MiB over three relays: two lines of 2 MiB/s and 40 ms, one of 0.25 MiB/s and 250 ms`)
  // The condition is asked before each request. It compares 20, 19 and so on down to 0, which lets
  // exactly 20 requests through.
  let turns = 20
  // The comparison has to be taken before the download starts, while the lines are otherwise idle.
  const still = await asked(() => turns-- === 0)
  await nupCheckNow()
  const begun = performance.now()
  nupStartDownload()
  const meanwhile = await asked(() => nup.state === 'ready')
  // MiB times 1000 over milliseconds gives MiB a second: 40 MiB in 10,000 ms are 4 MiB/s, shown as
  // 94 % of 4.25.
  const rate = (SIZE * 1000) / (performance.now() - begun)
  const most = WIDTHS.reduce((sum, { bytesPerSecond = 0 }) => sum + bytesPerSecond / MIB, 0)
  row('fetched, checked and put together', `${rate.toFixed(2)} MiB/s`, `${Math.round((100 * rate) / most)} % of the ${most} MiB/s that the lines carry`)
  row('a request of a chat takes meanwhile', ms(meanwhile), `${ms(still)} without it`)
} finally {
  // The relays stop before the folder goes, because their data and the release lie in it.
  for (const server of servers) await server.stop()
  rmSync(home, { recursive: true, force: true })
  process.exit()
}
