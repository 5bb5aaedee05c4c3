/** A channel's row, from its owner to a reader who just followed the link: `npm run bench channels`. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sleep } from '../../src/base/time.ts'
import { createChannel, flushChannelOutboxes, pollOneChannel, sendPost, subscribeCard } from '../../src/channels/index.ts'
import { slotLoop } from '../../src/net/index.ts'
import { state } from '../../src/state/state.ts'
import { startRelays } from '../relays.ts'
import { openClient } from './client.ts'
import { heading, row, seconds } from './table.ts'

const POSTS = 20
/** A deposit leaves every 1.5 to 2 seconds, whether or not there is something to say. */
const SLOT_MS = 1750

const folder = mkdtempSync(join(tmpdir(), 'zelna-bench-'))
const houses = await startRelays(folder, 0)
try {
  await openClient(houses.lines)
  void slotLoop()
  heading(`A channel with ${POSTS} posts`)
  createChannel('Harbour News')
  const own = Object.values(state.channels)[0]!
  const published = performance.now()
  for (let at = 1; at <= POSTS; at++) await sendPost(own.id, `The ferry number ${at} leaves at nine`)
  while (state._outqTotal) {
    await flushChannelOutboxes()
    await sleep(50)
  }
  row('from the press to the relays, for the last one', seconds(performance.now() - published), `${seconds(POSTS * SLOT_MS)} by the pace alone`)

  state.channels = {}
  const followed = subscribeCard(own.card)
  if ('err' in followed) throw new Error(followed.err)
  const channel = state.channels[followed.id]!
  const asked = performance.now()
  while (channel.posts.length < POSTS) await pollOneChannel(channel)
  row('read by somebody new', seconds(performance.now() - asked), `${seconds(POSTS * SLOT_MS)} to publish them`)
} finally {
  await houses.stop()
  rmSync(folder, { recursive: true })
}
process.exit() // The client's own timers would run on.
