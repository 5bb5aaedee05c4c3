/** What a client's main thread pays for looking after mail, with three relays: `npm run bench messaging`. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { performance } from 'node:perf_hooks'
import { sleep } from '../../src/base/time.ts'
import { pollSessions } from '../../src/messaging/polling/poll.ts'
import { state } from '../../src/state/state.ts'
import { startRelays } from '../relays.ts'
import { openClient } from './client.ts'
import { befriend } from './stranger.ts'
import { heading, median, ms, row } from './table.ts'

const CONTACTS = [10, 100, 300]
const TICKS = 25
/** Between two ticks of an open page. */
const PACE_MS = 2000

const folder = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const houses = await startRelays(folder, 0)
try {
  await openClient(houses.lines)
  heading('One poll tick, with no mail waiting')
  for (const count of CONTACTS) {
    for (let i = Object.keys(state.contacts).length; i < count; i++) befriend(i)
    const tick = await busy(TICKS, pollSessions)
    row(`${count} contacts`, ms(tick), `${(100 * tick / PACE_MS).toFixed(1)} % of the time`)
  }
} finally {
  await houses.stop()
  rmSync(folder, { recursive: true })
}
process.exit() // The client's own timers would run on.

/** Median time for which the main thread is busy with it. */
async function busy(times: number, work: () => Promise<void>): Promise<number> {
  const taken: number[] = []
  for (let i = 0; i < times; i++) {
    const before = performance.eventLoopUtilization()
    await work()
    taken.push(performance.eventLoopUtilization(before).active)
    await sleep(20)
  }
  return median(taken)
}
