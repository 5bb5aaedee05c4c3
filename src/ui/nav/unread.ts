/** What waits to be read, counted the same way wherever it shows. */
import { unreadPosts } from '../../channels/index.ts'
import { unreadGroups } from '../../groups/index.ts'
import { SAVED_KEY, state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'

/** A chat marked unread by hand counts as one message. Ignored people count nowhere. */
export function unreadOf(c: Contact | undefined): number {
  return !c || c.blocked ? 0 : c.unread + (c.unreadMark ? 1 : 0)
}

/** Over all conversations, whatever the list shows just now. */
export const unreadChats = (): number => unreadPeople() + unreadGroups() + unreadPosts()

export function unreadPeople(): number {
  let sum = 0
  for (const [key, c] of Object.entries(state.contacts)) if (key !== SAVED_KEY && !c.saved) sum += unreadOf(c)
  return sum
}

/** In a badge: nothing for none, and never more than two digits. */
export const badgeText = (count: number): string => (count > 99 ? '99+' : count > 0 ? String(count) : '')
