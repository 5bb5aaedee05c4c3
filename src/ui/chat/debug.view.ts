/** The open chat, for a script. */
import { el } from '../../kit/index.view.ts'
import { selectContact } from '../../contacts/index.ts'
import { mid } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { saveNow } from '../../vault/index.ts'
import { renderBotStart } from './composer/bot-start.view.ts'
import { genStrongPsk, pskIsGenerated } from './encryption/secret.ts'
import { renderChat } from './pane.view.ts'

export const chat = {
  selectedKey: () => state.selected,
  pskStrongP: pskIsGenerated,
  genPsk: () => genStrongPsk(),
  renderBotStart: (c?: Contact) => renderBotStart(c),
  botStartUi() {
    const button = el<HTMLButtonElement>('botStart')
    const field = el('cpill')
    return {
      on: !!el('composeBar')?.classList.contains('botstart'), disabled: !!button?.disabled, text: button?.textContent ?? '',
      pill: field ? getComputedStyle(field).display : '',
    }
  },
  /** Whatever the chat held is gone. Gives what stands between its days. */
  seedDatedMessages(key: PeerKey | undefined, times: readonly number[]): string[] | 0 {
    const chosen = key || state.selected
    const c = chosen ? state.contacts[chosen] : undefined
    if (!c) return 0
    if (chosen !== state.selected) selectContact(chosen!)
    c.messages = times.map((ts, at) => ({ who: at % 2 ? 'me' : 'them', text: `msg ${at}`, ts, id: mid() }))
    saveNow('debug')
    renderChat()
    return [...document.querySelectorAll('#log .datesep .chip')].map((chip) => chip.textContent ?? '')
  },
}
