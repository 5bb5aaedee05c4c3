/**
 * What relays skip in a row. They copy items to each other, so that a later one may arrive first; and some lose what nobody gives
 * them again. A reader goes on at once, and comes back for what was missing: often at first, then now and then.
 */
import { now } from '../base/time.ts'
import type { ChannelRecord } from '../state/types.ts'
import { saveSoft } from '../vault/index.ts'
import { askAll, joinPages, type FeedItem } from './pages.ts'

const YOUNG_MS = 180_000
const AGAIN_MS = 600_000
const GIVEN_UP_MS = 7 * 86_400_000
const MOST = 32
/** A new reader of an old channel does not look for what relays let go of long ago. */
const OLD_START = 128

export function noteHoles(c: ChannelRecord, from: number, items: readonly FeedItem[]): void {
  let next = from
  for (const { i } of items) {
    if (i > next && (next > 0 || i <= OLD_START)) (c.holes ??= []).push([next, i, now(), 0])
    next = i + 1
  }
  if (c.holes) c.holes = c.holes.slice(-MOST)
}

/** All young ones, and of the old ones the one that was not asked for the longest. */
export async function fillHoles(c: ChannelRecord, goesOn: () => boolean, take: (items: readonly FeedItem[]) => Promise<void>): Promise<void> {
  const isYoung = (hole: { 2: number }): boolean => now() - hole[2] < YOUNG_MS
  const holes = c.holes ?? []
  const [old] = holes.filter((hole) => !isYoung(hole) && now() - hole[3] > AGAIN_MS).sort((a, b) => a[3] - b[3])
  for (const hole of holes.filter((one) => isYoung(one) || one === old)) {
    const [from, to] = hole
    const items = joinPages(await askAll(c, from)).filter(({ i }) => i < to)
    if (!goesOn()) return
    if (items.length) await take(items)
    const rest = rowOfHoles(from, to, items).map(([start, end]): typeof hole => [start, end, hole[2], now()])
    // No relay has it, and none said why.
    if (rest.length && !isYoung(hole) && hole[3] - hole[2] < YOUNG_MS) c.suspect = true
    c.holes = c.holes?.flatMap((one) => (one === hole ? rest : [one])).filter((one) => now() - one[2] < GIVEN_UP_MS) ?? []
    if (!c.holes.length) delete c.holes
    saveSoft('chan-in')
  }
}

function rowOfHoles(from: number, to: number, items: readonly FeedItem[]): [number, number][] {
  const rest: [number, number][] = []
  let next = from
  for (const { i } of [...items, { i: to }]) {
    if (i > next) rest.push([next, i])
    next = i + 1
  }
  return rest
}
