/** A message landed in a 1:1 chat: what the person notices of it. Neither saves nor repaints; the callers do. */
import { now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { surroundings } from '../ports.ts'
import { scheduleRead } from '../sending/receipts.ts'

/** `fromGroup`: the group raises its own count, card and notice; here only the sender was seen. */
export function incoming(key: PeerKey, fromGroup = false): void {
  const c = state.contacts[key]
  if (!c) return
  c.lastSeen = now()
  if (fromGroup) return
  const onScreen = surroundings.onScreen(key)
  const hidden = surroundings.pageHidden()
  const theirs = c.messages.at(-1)?.who === 'them'
  const loud = !c.muted
  if (!onScreen || hidden) {
    c.unread = (c.unread || 0) + 1
    if (loud) {
      surroundings.playIncomingSound()
      surroundings.vibrateMsg()
      noticeOutside(key)
    }
  } else {
    if (loud && theirs && !surroundings.playInChatSound()) surroundings.vibrateMsg()
    scheduleRead(key)
  }
  if (!onScreen && theirs) surroundings.inAppCard(key)
}

/** The system's own notice, for whoever has something else before their eyes. */
export function noticeOutside(key: PeerKey): void {
  if (!state.contacts[key]?.muted && surroundings.appBackgrounded()) surroundings.maybeNotify(key)
}
