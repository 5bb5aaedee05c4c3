/** One text to a whole group, whose members all have a session: `npm run bench groups`. The pace of the relays' mail makes it last. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sleep } from '../../src/base/time.ts'
import { groupCreate, joinGroups, sendGroupText } from '../../src/groups/index.ts'
import { slotLoop } from '../../src/net/index.ts'
import { state } from '../../src/state/state.ts'
import { startRelays } from '../relays.ts'
import { openClient } from './client.ts'
import { befriend } from './stranger.ts'
import { heading, ms, row, seconds } from './table.ts'

const MEMBERS = [10, 50, 100]
/** A deposit leaves every 1.5 to 2 seconds, whether or not there is something to say. */
const SLOT_MS = 1750

/** The longest that a letter would have had to wait while the text was sealed. What follows, the save, is another thread's in a page. */
let longest = 0
let sealing = (): boolean => false
let turn = performance.now()
function watch(): void {
  const at = performance.now()
  if (sealing()) longest = Math.max(longest, at - turn)
  turn = at
  setImmediate(watch)
}
const until = async (done: () => boolean): Promise<void> => {
  while (!done()) await sleep(100)
}

const folder = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const houses = await startRelays(folder, 0)
try {
  joinGroups()
  await openClient(houses.lines)
  void slotLoop()
  watch()
  heading('One text to a group')
  for (const count of MEMBERS) {
    state.contacts = {}
    state.sessions = {}
    state.outFrames = {}
    for (let i = 1; i < count; i++) befriend(i)
    const made = groupCreate('Chess', Object.keys(state.contacts))
    if ('err' in made) throw new Error(made.err)
    const g = state.groups[made.id]!
    // The text alone is measured: the chain counts as delivered.
    await until(() => g.roster.every((key) => key === state.myKey || g.told![key] === g.log.length))
    state.outFrames = {}
    longest = 0
    const began = (turn = performance.now())
    sendGroupText(made.id, 'Tomorrow at six?', null)
    const m = g.messages.at(-1)!
    sealing = () => !!m.gFail?.length
    await until(() => !m.pending)
    row(`${count} members: longest task while it is sealed`, ms(longest), 'more than 50 ms can be felt')
    await until(() => !Object.values(state.outFrames).some((frames) => frames?.some(({ gm }) => gm)))
    row(`${count} members: on its relays for the last one`, seconds(performance.now() - began), `${seconds((count - 1) * SLOT_MS)} by the pace alone`)
    delete state.groups[made.id]
  }
} finally {
  await houses.stop()
  rmSync(folder, { recursive: true })
}
process.exit() // The client's own timers would run on.
