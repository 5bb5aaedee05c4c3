/** What the floors above need of the conversation: where the person looks, what they hear, and how a message goes. */
import { selectContact } from '../../contacts/index.ts'
import { inChatSoundOn, playInChatSound, playIncomingSound, vibrateMsg } from '../../kit/index.ts'
import { plugNeighbours, plugSurroundings } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { nameOf, plugStore } from '../../store/index.ts'
import { inAppNotify } from '../cards/cards.view.ts'
import { previewText } from '../list/preview.ts'
import { place } from '../nav/place.ts'
import { deleteSingleMessage, freeFileBytes } from './deleting/delete.ts'
import { bubbleOf } from './log/log.view.ts'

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
    deleteSingleMessage: async (peer, m) => void (await deleteSingleMessage(peer, m.id)),
    freeFileBytes,
  })
  plugStore({ fadeBubble })
}

function inAppCard(peer: PeerKey): void {
  const c = state.contacts[peer]
  const last = c?.messages.at(-1)
  if (c && last) inAppNotify('contact', peer, nameOf(c), previewText(last), () => selectContact(peer))
}

function fadeBubble(id: string): boolean {
  const bubble = bubbleOf(id)
  bubble?.classList.add('dissolve')
  return !!bubble
}
