/** Who owns each kind of conversation, and each kind of message. */
import { noConversations, plugBodies, plugConversations } from '../chats/index.ts'
import {
  alertBody, callBody, fileBody, groups, namedPost, noteBody, notes, people, pictureBody, roundBody, textBody, videoBody, voiceBody,
} from '../ui/index.view.ts'

export function joinChats(): void {
  plugConversations({ notes, person: people, group: groups, channel: noConversations })
  plugBodies({
    text: textBody, note: noteBody, alert: alertBody, call: callBody,
    picture: pictureBody, file: fileBody, voice: voiceBody, video: videoBody, round: roundBody, post: namedPost,
  })
}
