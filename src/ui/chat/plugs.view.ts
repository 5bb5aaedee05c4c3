/** What the floors above need of the screen of a conversation: where the person looks, and what they hear. */
import { plugEyes } from '../../base/audible.ts'
import { lineOf } from '../../base/text.ts'
import { conversation, openConversation, previewText, type Conversation } from '../../chats/index.ts'
import { bubbleOf } from '../../chats/index.view.ts'
import { inChatSoundOn, playInChatSound, playIncomingSound, vibrateMsg } from '../../kit/index.ts'
import { isCovered } from '../../kit/index.view.ts'
import { plugSurroundings, surroundings } from '../../messaging/index.ts'
import { conversationGone } from '../../state/news.ts'
import { state } from '../../state/state.ts'
import type { ConversationKey, Message } from '../../state/types.ts'
import { plugStore } from '../../store/index.ts'
import { cardRead, inAppNotify } from '../cards/cards.view.ts'
import { place } from '../nav/place.ts'
import { isInSight, seesNewest } from './log/place.view.ts'

/** Asked of the surroundings, for a desktop's window has its own word on it. */
const looksAt = (sheet: string): boolean => surroundings.chatFocused() && !isCovered(`#${sheet}`)

/** Before the record is read: what arrives meanwhile needs all of it. */
export function plugChat(): void {
  plugEyes(looksAt)
  plugSurroundings({
    pageHidden: () => document.hidden,
    chatFocused: () => !document.hidden,
    seesNewest,
    isInSight,
    appBackgrounded: () => document.hidden,
    onScreen: (key) => state.selected === key && !place.settings,
    playIncomingSound,
    playInChatSound() {
      if (!inChatSoundOn()) return false
      playInChatSound()
      return true
    },
    vibrateMsg,
    inAppCard,
  })
  plugStore({ fadeBubble })
  conversationGone.on(cardRead)
}

function inAppCard(key: ConversationKey): void {
  const chat = conversation(key)
  if (!chat) return
  if (chat.asks) return inAppNotify('contact', key, chat.title, chat.asks, () => openConversation(key))
  const last = chat.messages.at(-1)
  if (last?.who === 'them') inAppNotify('contact', key, chat.title, words(chat, last), () => openConversation(key), () => unreadWords(key))
}

const words = (chat: Conversation, m: Message): string => (chat.named ? lineOf(`${m.name}: `, previewText(m)) : previewText(m))

/** What a peer took back shows nowhere, also when it came while nobody looked. */
function unreadWords(key: ConversationKey): string | undefined {
  const chat = conversation(key)
  const last = chat?.unread ? chat.messages.findLast((m) => m.who === 'them') : undefined
  return last && words(chat!, last)
}

function fadeBubble(id: string): boolean {
  const bubble = bubbleOf(id)
  bubble?.classList.add('dissolve')
  return !!bubble
}
