/** Own messages of a chat, and which frame or queued text is theirs. */
import { markDirty } from '../../base/screens.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message, OutboxItem, OutFrame, PeerKey, ResendRecord } from '../../state/types.ts'

/** The live list, then the older messages paged in from the archive. */
export function* allMessages(c: Contact): Generator<Message> {
  yield* c.messages
  if (c._older) yield* c._older
}

/** Also those that were cleared here and are still owed. */
export function eachMine(c: Contact, f: (m: Message) => void): void {
  c.cleared?.forEach(f)
  for (const m of allMessages(c)) if (m.who === 'me') f(m)
}

/** By local id, or by the id a message shares with its copy at the peer: a quote names either. */
export function findMsgAny(key: PeerKey, id: string): Message | null {
  const c = state.contacts[key]
  if (!c || !id) return null
  let shared: Message | null = null
  for (const m of allMessages(c)) {
    if (m.id === id) return m
    if (m.mid === id) shared ??= m
  }
  return shared
}

/**
 * The bubble a resend record belongs to. A record that names neither id nor time matches nothing: two bubbles may hold
 * the same text, and settling the wrong one would claim that an unsent text was sent.
 */
export const rsHit = (rs: ResendRecord) => (m: Message): boolean =>
  m.who === 'me' && (rs.id ? m.id === rs.id : rs.ts !== undefined && m.ts === rs.ts && m.text === rs.text)

/** The bubble an outbox text belongs to. */
export const itemHit = (item: OutboxItem) => (m: Message): boolean =>
  m.who === 'me' && (item.id ? m.id === item.id : m.ts === item.ts && m.text === item.text)

/** The sealed frame of an outbox item. */
export const frameHit = ({ ctrl, p, mid }: OutboxItem) => ({ rs, cf }: OutFrame): boolean =>
  (ctrl ? !!cf && cf === p : !!rs?.mid && rs.mid === mid)

export function findMessage(c: Contact, hit: (m: Message) => boolean): Message | undefined {
  for (const m of allMessages(c)) if (hit(m)) return m
  return c.cleared?.find(hit)
}

/** By its local id, an own one also when the chat was cleared since. Nothing when the person deleted it. */
export function findMine(key: PeerKey, id: string): Message | undefined {
  const c = state.contacts[key]
  return c && findMessage(c, (m) => m.id === id)
}

export function repaintChat(key: PeerKey): void {
  if (state.selected === key) markDirty('chat')
}
