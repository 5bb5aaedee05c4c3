/** A bot that was never started gets a start button in place of the field. */
import { markDirty } from '../../../base/screens.ts'
import { now } from '../../../base/time.ts'
import { el, showText } from '../../../kit/index.view.ts'
import { botStarted } from '../../../messaging/index.ts'
import type { Contact } from '../../../state/types.ts'
import { mayChange } from '../../../vault/index.ts'
import { openChat } from '../open-chat.ts'
import { sendText } from './say.ts'
import { sentCue } from './cue.view.ts'

/** An offline bot must not trap anybody: after this long the field comes back. */
const WAIT_MS = 15_000
/** Kept with the contact, so that it goes with it. */
const tappedAt = (c: Contact): number | undefined => c._startTapAt as number | undefined

/** Without a contact there is nothing to start. */
export function renderBotStart(c?: Contact): void {
  const since = c && tappedAt(c)
  const waits = since !== undefined
  const on = !!c?.bot && !c.blocked && !c.unknown && !botStarted(c) && (!waits || now() - since < WAIT_MS)
  el('composeBar')?.classList.toggle('botstart', on)
  const button = el<HTMLButtonElement>('botStart')
  if (!button) return
  button.hidden = !on
  button.disabled = waits
  showText(button, waits ? 'bot.starting' : 'bot.startBtn')
}

export function startBot(): void {
  const [key, c] = openChat()
  if (!c || tappedAt(c) !== undefined) return
  if (!mayChange()) return
  c._startTapAt = now()
  setTimeout(() => markDirty('chat'), WAIT_MS + 50)
  renderBotStart(c)
  sendText(key, c, '/start')
  sentCue()
}
