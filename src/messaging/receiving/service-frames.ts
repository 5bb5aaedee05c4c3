/** What bots send: messages with rows of buttons, edits and deletions of their own messages; and the tap that answers. */
import { gConcat, hex, unhex } from '../../base/bytes.ts'
import { markDirty } from '../../base/screens.ts'
import { mid as localId, now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { BotButton, Message, PeerKey } from '../../state/types.ts'
import { capMessages, uncount } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { memory } from '../memory.ts'
import { wirePlain } from '../payload/layer.ts'
import { SERVICE, SERVICE_VER } from '../payload/markers.ts'
import { QUOTE_CHARS } from '../payload/reply.ts'
import {
  decodeServiceMsg, encodeCallbackFrame, SERVICE_DELETE, SERVICE_EDIT, SERVICE_MESSAGE, type ServiceMsg,
} from '../payload/service.ts'
import { inboundTtlMs } from '../payload/timers.ts'
import { botCheckBeforeSend, markAsBot } from '../sending/bots.ts'
import { sendFrame } from '../sending/frames.ts'
import { repaintChat } from '../session/bubbles.ts'
import { withSendLock } from '../session/lock.ts'
import { incoming } from './arrival.ts'

export function handleServiceFrame(peer: PeerKey, data: Uint8Array, psk: boolean | undefined): void {
  const c = state.contacts[peer]
  if (!c) return
  const type = data[2]
  if (type === SERVICE_MESSAGE) {
    const decoded = decodeServiceMsg(data)
    return decoded ? addBotMessage(peer, decoded, psk) : undefined
  }
  if ((type !== SERVICE_EDIT && type !== SERVICE_DELETE) || data.length < 19) return
  // Only what the bot itself sent in this chat.
  const cmid = hex(data.subarray(3, 19))
  const m = c.messages.find((other) => other.who === 'them' && other.cmid === cmid)
  if (!m) return
  if (type === SERVICE_DELETE) {
    uncount(c, (other) => other === m)
    c.messages.splice(c.messages.indexOf(m), 1)
  } else {
    const edit = decodeServiceMsg(gConcat(Uint8Array.of(SERVICE, SERVICE_VER, SERVICE_MESSAGE), data.subarray(19)))
    if (!edit) return
    m.text = edit.text ?? ''
    if (edit.buttons.length) m.buttons = edit.buttons
    else delete m.buttons
    m.edited = true
  }
  save('service')
  repaintChat(peer)
  markDirty('contacts')
}

function addBotMessage(peer: PeerKey, { text, buttons, cmid, replyTo }: ServiceMsg, psk: boolean | undefined): void {
  const c = state.contacts[peer]!
  // A lone frame makes nobody a bot: bot mode starts look-ups, so the person must have opted in.
  if (!c.bot && c.botConfirmed) markAsBot(peer)
  const m: Message = { who: 'them', text: text ?? '', ts: now(), id: localId(), cmid }
  if (buttons.length) m.buttons = buttons
  const quoted = replyTo ? c.messages.find((other) => other.cmid === replyTo) : undefined
  if (quoted) m.reply = { id: replyTo!, name: '🤖', text: (quoted.text ?? '').slice(0, QUOTE_CHARS) }
  if (psk) m.psk = true
  const ttlMs = inboundTtlMs(peer, 0)
  if (ttlMs) Object.assign(m, { ttlMs, ttlView: true })
  c.messages.push(m)
  capMessages(c, peer)
  c.lastSeen = now()
  if (c.bot) {
    c.botEverIn = true
    memory.botSentAt.delete(peer)
  }
  save('service')
  incoming(peer)
}

/** The tap is the person's opt-in to bot mode. The answer goes plain: bots open nothing else. */
export async function onBotButtonTap(peer: PeerKey, m: Message, button: BotButton): Promise<void> {
  const c = state.contacts[peer]
  if (!c || !m.cmid || !/^[0-9a-f]{32}$/.test(m.cmid)) return
  if (!c.bot) {
    c.botConfirmed = true
    markAsBot(peer)
  }
  await botCheckBeforeSend(peer)
  const data = button.data ? unhex(button.data) : new Uint8Array()
  const frame = encodeCallbackFrame(unhex(m.cmid), data)
  await withSendLock(peer, () => sendFrame(peer, wirePlain(frame))).catch(() => false) // The person taps again.
}
