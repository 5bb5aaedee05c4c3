import { shownConversation } from '../../../chats/index.ts'
import type { Message } from '../../../state/types.ts'
import { messageIn } from './rows.ts'

/** A bubble outlives the record it was painted from: another tab that saves replaces all records of this one. */
export function current(m: Message): Message {
  const chat = shownConversation()
  return (chat && messageIn(chat, m.id)) || m
}
