/** A person's chat, or the one with oneself, comes into the pane. */
import { bringIn } from '../chats/index.ts'
import { kickBotProbe, maybeSendRead } from '../messaging/index.ts'
import { SAVED_KEY, state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { ensureSaved } from './saved.ts'

const SHOWN_MS = 100

export function selectContact(key: PeerKey): void {
  if (key === SAVED_KEY) ensureSaved()
  const c = state.contacts[key]
  bringIn(key, () => {
    if (c) Object.assign(c, { unreadMark: false, _older: null, _archCursor: c.archSeq ?? 0 })
    if (c?.bot) void kickBotProbe(key)
  })
  // A receipt is sealed and saved: that waits until the person sees what they pressed for.
  if (c && !c.saved) setTimeout(() => void maybeSendRead(key), SHOWN_MS)
}
