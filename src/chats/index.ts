/** What all conversations, and all messages in them, have in common: two tables that the features fill. */
export {
  conversation, conversations, noConversations, openConversation, plugConversations, shownConversation,
  type Conversation, type ConversationOwner, type ConversationOwners, type Face, type MenuPlace, type RowLook, type Status, type Typed,
} from './conversations.ts'
export {
  bodyKind, bodyOf, INLINE_IMG, plugBodies, previewText, type Bodies, type Body, type BodyKind, type Bubble, type Deeds,
} from './bodies.ts'
export type { FileKind, PreparedFile } from './prepared.ts'
