/** The press of the send button: where the typed text goes, and what stays in the field when it may not go. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { mid, now } from '../../../base/time.ts'
import {
  cancelReply, plainText, replyTarget, sendTo, showPendingMe, textFits, ttlWireFor,
} from '../../../messaging/index.ts'
import { state } from '../../../state/state.ts'
import type { Contact, PeerKey, Quote } from '../../../state/types.ts'
import { capMessages } from '../../../store/index.ts'
import { markDirty } from '../../../base/screens.ts'
import { amSecondary, save } from '../../../vault/index.ts'
import { view } from '../view.ts'

export interface Composer {
  text(): string
  clear(): void
}

export async function doSend(composer: Composer): Promise<void> {
  if (amSecondary()) return toast(t('tab.readonly'))
  const key = state.selected
  const c = key === null ? undefined : state.contacts[key]
  const text = composer.text().trim()
  if (key === null || !c || !text) return
  if (c.saved) {
    composer.clear()
    return keepNote(c, key, text)
  }
  if (!textFits(plainText(text))) return toast(t('send.tooLong'))
  // It says in the chat why nothing goes; the words stay where they were typed.
  if (state.migrated) return sendTo(key, text, 0, null, null)

  composer.clear()
  delete c.unknown // To answer a stranger is to accept them.
  const viewTtl = view.armedViewTtl
  view.armedViewTtl = 0
  const { ttlWire, useView } = ttlWireFor(key, viewTtl)
  const quote = takeQuote(key)
  const bubble = showPendingMe(key, text, ttlWire, useView, quote)
  void sendTo(key, text, viewTtl, bubble, quote)
}

/** The reply armed for this chat rides this very text, whatever is armed while it travels. */
function takeQuote(key: PeerKey): Quote | null {
  const target = replyTarget()
  cancelReply()
  return target?.key === key ? { id: target.id, name: target.name, text: target.text } : null
}

function keepNote(c: Contact, key: PeerKey, text: string): void {
  c.messages.push({ who: 'me', ts: now(), text, id: mid() })
  capMessages(c, key)
  save('note')
  markDirty('chat', 'contacts')
}
