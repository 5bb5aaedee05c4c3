/** Which people a list shows, and in what order. */
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'

export type Person = readonly [key: PeerKey, c: Contact]

/** When something was last said or seen: it orders the chats. */
const lastAt = (c: Contact): number => c.messages.at(-1)?.ts ?? c.lastSeen

/** When somebody last wrote or called: the time a row shows. */
export function lastMsgTs(c: Contact): number {
  return c.messages.findLast((m) => m.who !== 'sys')?.ts ?? 0
}

/** Pinned chats first, the one pinned last on top; then the others, newest first. */
function byActivity([, a]: Person, [, b]: Person): number {
  if (a.pinned || b.pinned) return (b.pinned ?? 0) - (a.pinned ?? 0)
  return lastAt(b) - lastAt(a)
}

/** Everybody worth a row: a member of a group, or a stranger, only once they wrote. */
export function people(): { active: Person[]; blocked: Person[] } {
  const known = Object.entries(state.contacts)
    .filter(([, c]) => !c.saved && (c.messages.length > 0 || !(c.groupOnly || c.unknown)))
    .sort(byActivity)
  return { active: known.filter(([, c]) => !c.blocked), blocked: known.filter(([, c]) => c.blocked) }
}

const names = new Intl.Collator('ru')
/** For looking somebody up. Who has no name yet stands first, where one sees that it is missing. */
export const byName = (list: readonly Person[]): Person[] => list.toSorted(([, a], [, b]) => names.compare(a.name, b.name))
