import { conversationGone } from '../state/news.ts'
import { postToTabs } from '../vault/index.ts'
import { voiceForgetOrigin } from './playing/player.ts'

/** Other tabs fall silent, too. */
export function joinVoice(): void {
  conversationGone.on((o) => {
    voiceForgetOrigin(o)
    postToTabs({ type: 'origin-dropped', o })
  })
}
