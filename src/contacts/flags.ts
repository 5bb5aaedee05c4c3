/** Marks that a person sets on a chat. They stay on this device: the other side never learns of them. */
import { markDirty, toast } from '../base/screens.ts'
import { signal } from '../base/signal.ts'
import { t } from '../base/text.ts'
import { now } from '../base/time.ts'
import { session_clear_skipped } from '../core/index.ts'
import { passMissing } from '../messaging/index.ts'
import { SAVED_KEY, state } from '../state/state.ts'
import type { Contact, PeerKey } from '../state/types.ts'
import { jot, mayChange, save } from '../vault/index.ts'
import { avForget } from './avatars/memory.ts'
import { avDropPeer } from './avatars/stored.ts'

/** The contact, if this tab may change it: what a reading tab changed would be undone by the next save of the writer. */
export function changeable(key: PeerKey): Contact | undefined {
  return mayChange() ? state.contacts[key] : undefined
}
const markable = (key: PeerKey): Contact | undefined => (key === SAVED_KEY ? undefined : changeable(key))

/** A call with them ends. */
export const personBlocked = signal<PeerKey>()

/** The person reads it as "ignored": nothing of theirs is shown, and nothing goes to them. */
export function blockContact(key: PeerKey): void {
  const c = markable(key)
  if (!c) return
  c.blocked = true
  delete c.unknown
  personBlocked.emit(key)
  dropSkippedKeys(key)
  if (c.avBlob || c.avTag) avDropPeer(key)
  avForget(key)
  jot('blocked', key, true)
  save('block')
  markDirty('contacts', 'chat')
}

export function unblockContact(key: PeerKey): void {
  const c = markable(key)
  if (!c) return
  delete c.blocked
  jot('blocked', key, false)
  save('unblock')
  markDirty('contacts', 'chat')
}

/** Somebody who flooded the session with gaps would otherwise fill the record for good. The session itself goes on. */
function dropSkippedKeys(key: PeerKey): void {
  const session = state.sessions[key]
  if (!session) return
  try {
    state.sessions[key] = session_clear_skipped(session)
    passMissing(key)
  } catch {
    // The block holds all the same.
  }
}

/** A name is a label on this device. It accepts no stranger: that stays a step of its own. */
export function renameContact(key: PeerKey, name: string): void {
  const c = changeable(key)
  if (!c) return
  c.name = name.trim()
  jot('name', key, c.name)
  save('rename')
  markDirty('chat', 'contacts')
}

/** The latest pinned chat stands first, so the mark is a time. */
export function togglePin(key: PeerKey): void {
  const c = markable(key)
  if (!c) return
  c.pinned = c.pinned ? 0 : now()
  save('pin')
  markDirty('contacts')
  toast(t(c.pinned ? 'toast.pinned' : 'toast.unpinned'))
}

export function toggleMute(key: PeerKey): void {
  const c = markable(key)
  if (!c) return
  c.muted = !c.muted
  jot('muted', key, c.muted)
  save('mute')
  markDirty('contacts', 'chat')
  toast(t(c.muted ? 'toast.muted' : 'toast.unmuted'))
}

/** Read without a receipt, or unread by hand. The dot on the row says what happened. */
export function toggleUnreadMark(key: PeerKey): void {
  const c = markable(key)
  if (!c) return
  const wasUnread = c.unread > 0 || c.unreadMark
  Object.assign(c, wasUnread ? { unread: 0, unreadMark: false } : { unreadMark: true })
  save('unread-mark')
  markDirty('contacts')
}
