/** What the floors above need of the conversation: where the person looks, what they hear, and how a message goes. */
import { lineOf, t } from '../../base/text.ts'
import { conversation, openConversation, previewText } from '../../chats/index.ts'
import { bubbleOf } from '../../chats/index.view.ts'
import { plugChannels } from '../../channels/index.ts'
import { eraseSent } from '../../files/index.ts'
import { plugGroups } from '../../groups/index.ts'
import { inChatSoundOn, playInChatSound, playIncomingSound, vibrateMsg } from '../../kit/index.ts'
import { plugNeighbours, plugSurroundings } from '../../messaging/index.ts'
import { channelKey, groupKey } from '../../state/keys.ts'
import { conversationGone } from '../../state/news.ts'
import { state } from '../../state/state.ts'
import type { GroupRecord, PeerKey } from '../../state/types.ts'
import { plugStore } from '../../store/index.ts'
import { cardRead, inAppNotify } from '../cards/cards.view.ts'
import { place } from '../nav/place.ts'
import { deleteSingleMessage, freeFileBytes } from './deleting/delete.ts'

/** Before the record is read: what arrives meanwhile needs all of it. */
export function plugChat(): void {
  plugSurroundings({
    pageHidden: () => document.hidden,
    chatFocused: () => !document.hidden,
    appBackgrounded: () => document.hidden,
    onScreen: (peer) => state.selected === peer && !place.settings,
    playIncomingSound,
    playInChatSound() {
      if (!inChatSoundOn()) return false
      playInChatSound()
      return true
    },
    vibrateMsg,
    inAppCard,
  })
  plugNeighbours({
    // The peer may take back what I sent, too.
    async deleteSingleMessage(peer, m) {
      eraseSent(m)
      await deleteSingleMessage(peer, m.id)
    },
    freeFileBytes(m) {
      eraseSent(m)
      freeFileBytes(m)
    },
    previewText,
  })
  plugStore({ fadeBubble })
  plugGroups({
    onScreen: ({ id }) => state.selected === groupKey(id) && !place.settings && !document.hidden,
    said(g, m) {
      playIncomingSound()
      vibrateMsg()
      groupCard(g, lineOf(`${m.name}: `, previewText(m)))
    },
    invited(g) {
      playIncomingSound()
      groupCard(g, t('grp.invited'))
    },
    forget: freeFileBytes,
  })
  plugChannels({ onScreen: ({ id }) => state.selected === channelKey(id) && !place.settings && !document.hidden })
  conversationGone.on(cardRead)
}

function inAppCard(peer: PeerKey): void {
  const chat = conversation(peer)
  const last = chat?.messages.at(-1)
  if (chat && last) inAppNotify('contact', peer, chat.title, previewText(last), () => openConversation(peer), () => unreadWords(peer))
}

function groupCard(g: GroupRecord, words: string): void {
  inAppNotify('contact', groupKey(g.id), g.name, words, () => openConversation(groupKey(g.id)))
}

/** What a peer took back shows nowhere, also when it came while nobody looked. */
function unreadWords(peer: PeerKey): string | undefined {
  const chat = conversation(peer)
  const last = chat?.unread ? chat.messages.findLast((m) => m.who === 'them') : undefined
  return last && previewText(last)
}

function fadeBubble(id: string): boolean {
  const bubble = bubbleOf(id)
  bubble?.classList.add('dissolve')
  return !!bubble
}
