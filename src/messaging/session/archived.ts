/**
 * The archived message that somebody names. They may name what never was, again and again: each page of the history is read once while
 * the client runs, and what others could call its messages stays in mind.
 */
import { state } from '../../state/state.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { archRead } from '../../store/index.ts'
import { memory } from '../memory.ts'
import { placesOf } from './whereabouts.ts'

const PAGE = 200

/** What was read: from one number up to below another, and which of them go by a name. */
export interface ReadBack {
  from: number
  to: number
  named: Map<string, number[]>
}

/** As a quote names a message. */
export const byId = (id: string): string => `id ${id}`
/** As a request to delete names one; several sessions may have the same counter. */
export const byCounter = (who: Message['who'], counter: number): string => `${who} ${counter}`

let turn: Promise<unknown> = Promise.resolve()

/** The newest one that fits. `most`: so far back at most. */
export function findArchived(peer: PeerKey, name: string, fits: (m: Message) => boolean, most = Infinity): Promise<Message | undefined> {
  const found = turn.then(() => search(peer, name, fits, most))
  turn = found.catch(() => {})
  return found
}

async function search(peer: PeerKey, name: string, fits: (m: Message) => boolean, most: number): Promise<Message | undefined> {
  const end = state.contacts[peer]?.archSeq ?? 0
  let read = memory.readBack.get(peer)
  if (!read || read.to > end) memory.readBack.set(peer, (read = { from: end, to: end, named: new Map() }))
  const lookAt = async (low: number, high: number): Promise<Message[] | null> => {
    const page = await archRead(peer, low, high)
    for (const m of page ?? []) {
      const names = [byId(m.id), ...(m.mid ? [byId(m.mid)] : []), ...placesOf(peer, m).map((place) => byCounter(m.who, place))]
      for (const one of new Set(names)) read.named.set(one, [...read.named.get(one) ?? [], m.archSeq!])
    }
    return page
  }
  // What left the chat since.
  for (; read.to < end; read.to = Math.min(read.to + PAGE, end)) if (!(await lookAt(read.to, Math.min(read.to + PAGE, end)))) return undefined
  for (const at of (read.named.get(name) ?? []).toSorted((a, b) => b - a)) {
    const there = (await archRead(peer, at, at + 1))?.find(fits)
    if (there) return there
  }
  while (read.from > 0 && read.from > end - most) {
    const low = Math.max(0, read.from - PAGE)
    const page = await lookAt(low, read.from)
    if (!page) return undefined
    read.from = low
    const there = page.findLast(fits)
    if (there) return there
  }
  return undefined
}
