/** Who owns each kind of conversation, and each kind of message. */
import { noConversations, plugBodies, plugConversations } from '../chats/index.ts'
import { alertBody, callBody, namedFile, namedPost, noteBody, notes, people, textBody } from '../ui/index.view.ts'

export function joinChats(): void {
  plugConversations({ notes, person: people, group: noConversations, channel: noConversations })
  plugBodies({
    text: textBody, note: noteBody, alert: alertBody, call: callBody,
    picture: namedFile, file: namedFile, voice: namedFile, video: namedFile, round: namedFile, post: namedPost,
  })
}
