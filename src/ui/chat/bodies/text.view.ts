/** A text, and the keyboard that a bot puts below one. */
import { t } from '../../../base/text.ts'
import type { Body, Bubble } from '../../../chats/index.ts'
import { make } from '../../../kit/index.view.ts'
import { fewButtons, onBotButtonTap, retryText } from '../../../messaging/index.ts'
import type { Message } from '../../../state/types.ts'
import { mayChange } from '../../../vault/index.ts'
import { passText } from '../forward/forward.ts'
import { current } from '../log/current.ts'
import { textPreview } from './preview.ts'

export const textBody: Body = {
  preview: (m) => textPreview(m.text),
  searched: (m) => m.text,
  facts: (m) => [m.buttons && JSON.stringify(fewButtons(m.buttons))],
  draw(m, bubble) {
    const keys = m.buttons?.length ? [keyboard(m, bubble)] : []
    // A bot's own line says nothing of the way that it took.
    return [wordsAndTime(bubble.words(m.text ?? ''), bubble.time({ untracked: !!keys.length })), ...keys]
  },
  deeds: (m, chat) => ({
    ...(m.text && !chat.contact?.saved && { copy: m.text }),
    ...(m.text && { forward: (to) => passText(to, m.text!) }),
    ...(m.text && !m.noRetry && { retry: async () => (chat.again ? chat.again(m) : retryText(chat.key, m)) }),
  }),
}

/** The text decides its direction, and the time stands at the end of it. */
export function wordsAndTime(text: Node[], time: HTMLElement): HTMLElement {
  const node = make('div', 'body')
  node.dir = 'auto'
  const words = make('span', 'text')
  words.append(...text)
  node.append(words, time)
  return node
}

/** A hundred under each message would hold up the chat: the others come at a press. */
const BUTTONS_SHOWN = 20

function keyboard(m: Message, bubble: Bubble, most = BUTTONS_SHOWN): HTMLElement {
  const { chat } = bubble
  const keys = make('div', 'botkb')
  const all = fewButtons(m.buttons!)
  for (const row of fewButtons(all, most)) {
    const line = make('div', 'botkb-row')
    line.append(...row.map((entry) => {
      const button = make('button', 'botbtn', entry.text)
      button.type = 'button'
      button.dir = 'auto'
      button.addEventListener('click', () => mayChange() && void onBotButtonTap(chat.key, current(m), entry))
      return button
    }))
    keys.append(line)
  }
  if (all.flat().length > most) {
    const more = make('button', 'readon', t('msg.readOn'))
    more.type = 'button'
    more.addEventListener('click', () => {
      // Not to the next button: whoever presses Enter twice would answer the bot.
      bubble.node.focus({ preventScroll: true })
      keys.replaceWith(keyboard(m, bubble, Infinity))
    })
    keys.append(more)
  }
  return keys
}
