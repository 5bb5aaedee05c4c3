/** Who writes how much and how long it takes, for the diagnostics. */
import { now } from '../../base/time.ts'

interface Split {
  serialize: number
  seal: number
  store: number
}
interface Write extends Split {
  at: number
  /** 0: skipped or failed. */
  bytes: number
  tags: string[]
}
const RING = 120
const ring: Write[] = []
const totals = { total: 0, skipped: 0, bytes: 0 }
const clock = (): number => performance.now()

let split: Split = { serialize: 0, seal: 0, store: 0 }
function timed<T>(part: keyof Split, work: () => T): T {
  const from = clock()
  try {
    return work()
  } finally {
    split[part] += clock() - from
  }
}

export const saveTimes = {
  start(): Split {
    return (split = { serialize: 0, seal: 0, store: 0 })
  },
  get last(): Split {
    return split
  },
  serialize: <T>(work: () => T): T => timed('serialize', work),
  seal: <T>(work: () => T): T => timed('seal', work),
  store: <T>(work: () => T): T => timed('store', work),
}

export function noteWrite(bytes: number, times: Split, tags: string[]): void {
  totals[bytes ? 'total' : 'skipped']++
  totals.bytes += bytes
  ring.push({ at: now(), bytes, tags, ...times })
  if (ring.length > RING) ring.shift()
}

export function writeCensus(): {
  total: number; skipped: number; perMin: number; mbPerMin: number; lastMs: number; lastSplit: number[]; writers: Record<string, number>
} {
  const recent = ring.filter((write) => write.bytes && write.at > now() - 60_000)
  const writers: Record<string, number> = {}
  for (const tag of recent.flatMap((write) => write.tags)) writers[tag] = (writers[tag] ?? 0) + 1
  const { serialize, seal, store } = ring.findLast((write) => write.bytes) ?? split
  return {
    total: totals.total,
    skipped: totals.skipped,
    perMin: recent.length,
    mbPerMin: Math.round((recent.reduce((sum, write) => sum + write.bytes, 0) / 2 ** 20) * 100) / 100,
    lastMs: Math.round(serialize + seal + store),
    lastSplit: [serialize, seal, store].map(Math.round),
    writers,
  }
}
