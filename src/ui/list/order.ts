/** Which conversations the list shows, and in what order. */
import { conversations, type Conversation } from '../../chats/index.ts'
import type { Contact } from '../../state/types.ts'

/** When somebody last wrote or called: the time a row shows. */
export function lastMsgTs(c: Contact): number {
  return c.messages.findLast((m) => m.who !== 'sys')?.ts ?? 0
}

/** Pinned ones first, the one pinned last on top; then the others, newest first. */
function byActivity(a: Conversation, b: Conversation): number {
  if (a.pinned || b.pinned) return b.pinned - a.pinned
  return b.lastAt - a.lastAt
}

export function listed(): { active: Conversation[]; ignored: Conversation[] } {
  const known = conversations().filter(({ place }) => place !== 'apart').sort(byActivity)
  return { active: known.filter(({ place }) => place === 'listed'), ignored: known.filter(({ place }) => place === 'ignored') }
}

const names = new Intl.Collator('ru')
const nameIn = ({ contact }: Conversation): string => contact?.name ?? ''
/** People, for looking somebody up. Who has no name yet stands first, where one sees that it is missing. */
export const addressBook = (list: readonly Conversation[]): Conversation[] =>
  list.filter(({ contact }) => contact).sort((a, b) => names.compare(nameIn(a), nameIn(b)))
