/** What a shell works out faster than its page: numbers for stamps. */
import { coreInit } from '../src/core/index.ts'
import { search } from '../src/registry/index.ts'
import type { Methods } from './bridge.ts'

const VERSION = 2
const RUNS = 8

interface Search {
  key: string
  /** Of the block that the stamp stands over, and its id. */
  week: number
  anchor: string
  m_kib: number
  t: number
  d: number
  pre_bits: number
  start: string
  ms: number
}

const bytes = (text: string): Uint8Array => new Uint8Array(Buffer.from(text, 'hex'))

export class Miner {
  /** Costly tries so far. */
  tries = 0

  async mine({ key, week, anchor, m_kib, t, d, pre_bits, start, ms }: Search): Promise<{ ticket: string | null; next: string; attempts: number }> {
    await coreInit()
    const task = { key: bytes(key), height: week, block: bytes(anchor), work: { memoryKiB: m_kib, passes: t, difficulty: d, preBits: pre_bits } }
    let [next, attempts] = [Number(start), 0]
    for (const end = performance.now() + ms; performance.now() < end;) {
      const { found, next: after } = search(task, next, RUNS)
      attempts += RUNS
      this.tries += RUNS
      next = after
      if (!found) continue
      const ticket = Buffer.alloc(12)
      ticket.writeUInt32BE(found.height)
      ticket.writeBigUInt64BE(BigInt(found.number), 4)
      return { ticket: ticket.toString('hex'), next: String(next), attempts }
    }
    return { ticket: null, next: String(next), attempts }
  }

  readonly forDesktop: Methods = { zk_abi: () => VERSION, pow_mine: ({ a }: { a: Search }) => this.mine(a) }
  readonly forAndroid: Methods = { 'ZelnaZk.abi': () => ({ v: VERSION }), 'ZelnaZk.mine': (search: Search) => this.mine(search) }
}
