/** What can be done with the chat of a person right from the list: its row's menu and the row drawn aside offer the same. */
import { t } from '../../base/text.ts'
import { toggleMute, togglePin, toggleUnreadMark } from '../../contacts/index.ts'
import type { IconName } from '../../kit/index.ts'
import type { Contact, PeerKey } from '../../state/types.ts'

export interface Deed {
  icon: IconName
  label: string
  act(): void
}

export function personDeeds(key: PeerKey, c: Contact): Record<'pin' | 'mute' | 'unread', Deed> {
  return {
    pin: { icon: c.pinned ? 'unpin' : 'pin', label: t(c.pinned ? 'ctx.unpin' : 'ctx.pin'), act: () => togglePin(key) },
    mute: { icon: 'bell-off', label: t(c.muted ? 'ctx.unmute' : 'ctx.mute'), act: () => toggleMute(key) },
    unread: { icon: 'eye', label: t(c.unread > 0 || c.unreadMark ? 'ctx.markRead' : 'ctx.markUnread'), act: () => toggleUnreadMark(key) },
  }
}
