/** What the registry does in lots on the thread that serves mail: each lot waits for its share, and for whoever came meanwhile. */
import { sleep } from '../../src/base/time.ts'
import type { Good, Share } from '../shares.ts'

const AGAIN_MS = 50

export const breathe = (): Promise<void> => new Promise((resolve) => void setImmediate(resolve))

export async function whenTaken(share: Share, good: Good, amount: number): Promise<void> {
  while (!share.takes(good, amount)) await sleep(AGAIN_MS)
  await breathe()
}
