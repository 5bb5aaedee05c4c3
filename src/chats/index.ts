/** What all conversations, and all messages in them, have in common: two tables that the features fill. */
export {
  conversation, conversations, noConversations, openConversation, plugConversations, shownConversation,
  type Conversation, type ConversationOwner, type Face, type MenuPlace, type RowLook, type Typed,
} from './conversations.ts'
export { bringIn, closeChat, dropDraft, keepDraft, noteDraft, takeDraft } from './open.ts'
export { chatScreen, plugChatScreen } from './ports.ts'
export { bodyOf, plugBodies, previewText, type Body, type Bubble, type Deeds } from './bodies.ts'
export type { FileKind, PreparedFile } from './prepared.ts'
