/** Who owns each kind of conversation, and each kind of message. */
import { plugBodies, plugConversations } from '../chats/index.ts'
import {
  alertBody, callBody, channels, fileBody, forwardedBody, groups, noteBody, notes, people, pictureBody, postBody, roundBody, textBody, videoBody, voiceBody,
} from '../ui/index.view.ts'

export function joinChats(): void {
  plugConversations({ notes, person: people, group: groups, channel: channels })
  plugBodies({
    text: textBody, note: noteBody, alert: alertBody, call: callBody,
    picture: pictureBody, file: fileBody, voice: voiceBody, video: videoBody, round: roundBody, post: postBody, forwarded: forwardedBody,
  })
}
