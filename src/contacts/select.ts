/** A person's chat, or the one with oneself, comes into the pane. */
import { bringIn } from '../chats/index.ts'
import { kickBotProbe, maybeSendRead } from '../messaging/index.ts'
import { SAVED_KEY, state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { ensureSaved } from './saved.ts'

export function selectContact(key: PeerKey): void {
  if (key === SAVED_KEY) ensureSaved()
  const c = state.contacts[key]
  bringIn(key, () => {
    if (c) Object.assign(c, { unread: 0, unreadMark: false, _older: null, _archCursor: c.archSeq ?? 0 })
    if (c?.bot) void kickBotProbe(key)
  })
  if (c && !c.saved) void maybeSendRead(key)
}
