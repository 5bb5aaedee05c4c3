/** What waits to be read, counted the same way wherever it shows. */
import { conversations, type Conversation } from '../../chats/index.ts'
import type { Contact } from '../../state/types.ts'

/** A chat marked unread by hand counts as one message. Ignored people count nowhere. */
export function unreadOf(c: Contact | undefined): number {
  return !c || c.blocked ? 0 : c.unread + (c.unreadMark ? 1 : 0)
}

/** In one of the lists, or over all conversations, whatever shows just now. */
export const unreadIn = (list?: Conversation['tab']): number =>
  conversations().reduce((sum, { tab, unread }) => sum + (!list || tab === list ? unread : 0), 0)

/** A bot shows up once somebody uses it: one tap on a button of its. */
export const isAppBot = ({ contact }: Conversation): boolean => !!contact?.bot && !contact.saved
export const unreadBots = (): number => conversations().reduce((sum, chat) => sum + (isAppBot(chat) ? chat.unread : 0), 0)

/** In a badge: nothing for none, and never more than two digits. */
export const badgeText = (count: number): string => (count > 99 ? '99+' : count > 0 ? String(count) : '')
