/** What a conversation's key says of it. */
import { SAVED_KEY } from './state.ts'
import type { ConversationKey, Hex } from './types.ts'

export type ConversationKind = 'notes' | 'person' | 'group' | 'channel'

export function conversationKind(key: ConversationKey): ConversationKind {
  if (key === SAVED_KEY) return 'notes'
  return key.startsWith('g:') ? 'group' : key.startsWith('c:') ? 'channel' : 'person'
}

export const groupKey = (id: Hex): ConversationKey => `g:${id}`
export const channelKey = (id: Hex): ConversationKey => `c:${id}`
/** The id of a group or a channel. */
export const idIn = (key: ConversationKey): Hex => key.slice(2)
