/** The press of the send button: where the typed text goes, and what stays in the field because it may not go. */
import { markDirty, toast, uiConfirm } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { mid, now } from '../../../base/time.ts'
import { playSentSound, vibrateTick } from '../../../kit/index.ts'
import {
  cancelReply, established, plainText, replyTarget, sendTo, showPendingMe, textFits, ttlWireFor,
} from '../../../messaging/index.ts'
import { state } from '../../../state/state.ts'
import type { Contact, PeerKey, Quote } from '../../../state/types.ts'
import { addMessage, capMessages, nameOf } from '../../../store/index.ts'
import { amSecondary, save } from '../../../vault/index.ts'
import { openChat } from '../open-chat.ts'
import { view } from '../view.ts'

export interface Composer {
  text(): string
  clear(): void
  /** The person would rather compare the safety code first. */
  compareCode(): void
}

/** Chat and text are those of the press, whatever is opened or typed during a wait. */
export async function doSend(composer: Composer): Promise<void> {
  if (amSecondary()) return toast(t('tab.readonly'))
  const [key, c] = openChat()
  const typed = composer.text()
  const text = plainText(typed.trim())
  if (!c || !text) return

  if (c.saved) {
    composer.clear()
    return keepNote(c, key, text)
  }
  if (!textFits(text)) return toast(t('send.tooLong'))
  if (!established(key) && !c.q && !state.pendingFirst[key]) return toast(t('send.noQueueFirst'))
  if (state.migrated) {
    addMessage(key, 'sys', t('sys.migratedSend'))
    return markDirty('chat', 'contacts')
  }
  if (wantsCheck(c)) {
    const goesOn = await askOnce(c)
    if (state.selected !== key || state.contacts[key] !== c) return
    if (!goesOn) return composer.compareCode()
  }
  if (composer.text() === typed) composer.clear()
  sendText(key, c, text)
}

/** Paints the bubble at the press; the text travels behind it, and what becomes of it stands in the bubble. */
export function sendText(key: PeerKey, c: Contact, text: string): void {
  delete c.unknown // To answer a stranger is to accept them.
  const viewTtl = view.armedViewTtl
  view.armedViewTtl = 0
  const { ttlWire, useView } = ttlWireFor(key, viewTtl)
  const quote = takeQuote(key)
  const bubble = showPendingMe(key, text, ttlWire, useView, quote)
  sentCue()
  void sendTo(key, text, viewTtl, bubble, quote)
}

/** Whoever writes looks at the newest messages again. */
function sentCue(): void {
  view.stickBottom = true
  playSentSound()
  vibrateTick()
}

const wantsCheck = (c: Contact): boolean => !c.bot && !c.verified && !c.fcAck

/** Asked once per person, whatever the answer. */
function askOnce(c: Contact): Promise<boolean> {
  c.fcAck = true
  save('asked')
  return uiConfirm(t('fc.verifyGate', { name: nameOf(c) }), { ok: t('fc.sendNow'), cancel: t('fc.compare') })
}

/** The reply armed for this chat rides this very text, whatever is armed while it travels. */
function takeQuote(key: PeerKey): Quote | null {
  const target = replyTarget()
  if (target?.key !== key) return null
  cancelReply()
  return { id: target.id, name: target.name, text: target.text }
}

function keepNote(c: Contact, key: PeerKey, text: string): void {
  const reply = takeQuote(key)
  c.messages.push({ who: 'me', ts: now(), text, id: mid(), ...(reply && { reply }) })
  capMessages(c, key)
  save('note')
  markDirty('chat', 'contacts')
  sentCue()
}
