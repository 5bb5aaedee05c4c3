/** Lines of a conversation and the people they come from. */
import { mid, now } from '../base/time.ts'
import { noteOf, type Wording } from '../state/notes.ts'
import { state } from '../state/state.ts'
import type { Contact, Message, PeerKey } from '../state/types.ts'
import { armSweep } from './expiry.ts'
import { capMessages } from './history.ts'

/** Appends a line and gives its record, to which the caller adds fields. Neither saves nor repaints. */
export function addMessage(
  key: PeerKey, who: Exclude<Message['who'], 'sys'>, text: string, expiry?: number, psk?: unknown,
): Message | undefined {
  const c = state.contacts[key]
  if (!c) return undefined
  const message: Message = { who, text, ts: now(), ...(expiry ? { expiry } : {}), ...(psk ? { psk: true } : {}), id: mid() }
  armSweep(expiry)
  c.messages.push(message)
  capMessages(c, key)
  if (who === 'them') {
    c.lastSeen = now()
    if (c.bot) c.botEverIn = true
  }
  return message
}

/** The same for what the client itself has to say. */
export function addNote(key: PeerKey, ...note: Wording): void {
  const c = state.contacts[key]
  if (!c) return
  c.messages.push(noteOf(...note))
  capMessages(c, key)
}

/** A record for a stranger who writes first; of a known contact only the key-agreement key is taken over. */
export function ensureContact(key: PeerKey, sign: Uint8Array, dh?: Uint8Array | null): void {
  const known = state.contacts[key]
  if (known) {
    if (dh) known.dh = dh
    return
  }
  const stranger: Contact = { sign, dh: dh ?? null, name: '', lastSeen: now(), unread: 0, messages: [], unknown: true }
  state.contacts[key] = stranger
}
