import { findMsgAny } from '../../../messaging/index.ts'
import type { Message } from '../../../state/types.ts'
import { openChat } from '../open-chat.ts'

/** A bubble outlives the record it was painted from: another tab that saves replaces all records of this one. */
export function current(m: Message): Message {
  const [key] = openChat()
  return (key && findMsgAny(key, m.id)) || m
}
