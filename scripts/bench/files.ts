/** How long a large file takes between two browsers, beside what its own pace allows, and what the page feels of it. */
import { sleep } from '../../src/base/time.ts'
import { file2_chunk_data } from '../../src/core/index.ts'
import type { FileTools } from '../../test/files/page.ts'
import { openPair } from '../../test/files/pair.ts'
import { F2_GAP_MS } from '../../src/files/relays.ts'
import { POLL_RPS } from '../../src/net/index.ts'
import { heading, ms, row } from './table.ts'

/**
 * Moves one file from one browser to the other and times the two halves apart: sending lasts until
 * the receiver sees the offer, fetching until the receiver has the file. The tools in `files`
 * exist only in the pages, so they can be used only inside callbacks given to `evaluate`.
 */
declare const files: FileTools

const SIZE = 60
const { anna, bert, end } = await openPair()
/**
 * Both ends must be on the same clock: 60 MiB in 30 seconds gives 2.00 MiB/s.
 */
const rate = (from: number): string => `${((SIZE * 1000) / (Date.now() - from)).toFixed(2)} MiB/s`
const ceiling = (pieces: number): string => `of ${((pieces * file2_chunk_data()) / 2 ** 20).toFixed(2)} MiB/s that its pace allows`
const until = async (page: typeof anna, kind: string): Promise<void> => {
  // The state is asked for every 200 ms, so a measured time can run over by about that much.
  while ((await page.evaluate(() => files.state()))?.kind !== kind) await sleep(200)
}
const feeling = (page: typeof anna): Promise<string> => page.evaluate(() => files.longest()).then((longest) => (longest ? ms(longest) : 'none'))

try {
  heading(`A file of ${SIZE} MiB between two browsers, over three relays on this machine`)
  // The size goes along as an argument, because the callback runs in the page and cannot see this
  // scope.
  await anna.evaluate((size) => files.send(size), SIZE)
  const sending = Date.now()
  await until(bert, 'offered')
  row('sent', rate(sending), ceiling(1000 / F2_GAP_MS))
  row('longest task of the page meanwhile', await feeling(anna), 'one of more than 50 ms can be felt')
  await bert.evaluate(() => files.fetch())
  const fetching = Date.now()
  await until(bert, 'here')
  row('fetched, put together and checked', rate(fetching), ceiling(POLL_RPS))
  row('longest task of the page meanwhile', await feeling(bert))
} finally {
  await end()
}
