/** The press of the send button: the typed text goes where the pane says, or stays in the field because it may not go. */
import { shownConversation } from '../../../chats/index.ts'
import { plainText } from '../../../messaging/index.ts'
import { mayChange } from '../../../vault/index.ts'
import { armedForward, confirmForward } from '../forward/forward.ts'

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
    if (await confirmForward()) composer.sent()
    // Sent by a second press meanwhile, or written on: what stands in the field waits for the next one.
    if (composer.text() !== typed || shownConversation()?.key !== chat?.key) return
  }
  if (!text) return
  await chat?.send?.({
    text,
    taken() {
      if (composer.text() === typed) composer.clear()
      composer.sent()
    },
  })
}
