/** Which people a list shows, and in what order. */
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { addrOf } from '../../store/index.ts'

export type Person = readonly [key: PeerKey, c: Contact]

/** When something was last said or seen: it orders the chats. */
const lastAt = (c: Contact): number => c.messages.at(-1)?.ts ?? c.lastSeen

/** The newest message that somebody wrote: the time its row shows. */
export function lastMsgTs(c: Contact): number {
  return c.messages.findLast((m) => m.who !== 'sys')?.ts ?? 0
}

/** Pinned chats first, the one pinned last on top; then the others, newest first. */
function byActivity([, a]: Person, [, b]: Person): number {
  if (a.pinned || b.pinned) return (b.pinned ?? 0) - (a.pinned ?? 0)
  return lastAt(b) - lastAt(a)
}

/** Everybody worth a row: a roster's member or a stranger only once they wrote. `query` is lower case. */
export function people(query = ''): { active: Person[]; blocked: Person[] } {
  const active: Person[] = []
  const blocked: Person[] = []
  for (const person of Object.entries(state.contacts)) {
    const c = person[1]
    if (c.saved || ((c.groupOnly || c.unknown) && !c.messages.length)) continue
    if (query && !matches(c, query)) continue
    ;(c.blocked ? blocked : active).push(person)
  }
  return { active: active.sort(byActivity), blocked: blocked.sort(byActivity) }
}

const matches = (c: Contact, query: string): boolean =>
  c.name.toLowerCase().includes(query) || addrOf(c).toLowerCase().includes(query)
