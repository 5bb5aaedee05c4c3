/** The press of the send button: the typed text goes where the pane says, or stays in the field because it may not go. */
import { dropDraft, shownConversation, type Conversation } from '../../../chats/index.ts'
import { plainText } from '../../../messaging/index.ts'
import type { ConversationKey } from '../../../state/types.ts'
import { mayChange } from '../../../vault/index.ts'
import { chPending, giveBack, takeAway } from '../files/waiting.ts'
import { armedForward, confirmForward } from '../forward/forward.ts'
import { view } from '../view.ts'

export interface Composer {
  text(): string
  clear(): void
  /** Something went out. */
  sent(): void
}

/** Conversation and text are those of the press, whatever is opened or typed during a wait. */
export async function doSend(composer: Composer): Promise<void> {
  if (!mayChange()) return
  const typed = composer.text()
  const text = plainText(typed.trim())
  const chat = shownConversation()
  if (armedForward()) {
    const { armedViewTtl } = view
    // Refused, or the safety code is to be compared first: the words wait with what was to go before them.
    if (!(await confirmForward())) return
    composer.sent()
    // Sent by a second press meanwhile, or written on: what stands in the field waits for the next one.
    if (composer.text() !== typed || shownConversation()?.key !== chat?.key) return
    // They leave with the same press, and what it promised holds for both.
    if (text) view.armedViewTtl = armedViewTtl
  }
  const taken = (): void => {
    if (chat) tookText(composer, chat.key, typed)
    composer.sent()
  }
  if (chat?.sendTogether) await sendTogether(chat, text, taken)
  else if (text) await chat?.send?.({ text, taken })
}

/** What was typed has left, unless it was changed since. Whoever opened another chat meanwhile finds no draft of it. */
export function tookText(composer: Composer, key: ConversationKey, typed: string): void {
  if (shownConversation()?.key !== key) dropDraft(key, typed)
  else if (composer.text() === typed) composer.clear()
}

interface Leaving {
  key: ConversationKey
  text: string
}
const leaving = new Set<Leaving>()
/** The words stay in the composer until they are kept as a message. A second press meanwhile sends only what came since. */
async function sendTogether(chat: Conversation, typed: string, taken: () => void): Promise<void> {
  const { key } = chat
  const text = [...leaving].some((one) => one.key === key && one.text === typed) ? '' : typed
  const files = chPending
  if (!text && !files.length) return
  const mine = { key, text }
  leaving.add(mine)
  takeAway(files)
  let went = false
  try {
    went = await chat.sendTogether!(text, files)
    if (went) taken()
  } finally {
    leaving.delete(mine)
    if (!went) giveBack(files, key)
  }
}
