/**
 * What came before it could be understood: a message ahead of the chain that explains its author, an invitation ahead of its
 * group. Kept in memory, within bounds, since anybody may send it.
 */
import { recordReplaced } from '../state/news.ts'
import { state } from '../state/state.ts'
import type { GroupRecord, Hex, PeerKey } from '../state/types.ts'
import { hearFile } from './files.ts'
import { G_DEL, G_INVITE, G_MEDIA, type GroupFrame } from './frames.ts'
import { PENDING_GID_MAX } from './layout.ts'
import { hearDelete, hearText } from './talk.ts'

interface Early {
  sender: PeerKey
  frame: GroupFrame
}
const MESSAGES_MAX = 50
const INVITES_MAX = 8

const messages = new Map<Hex, Early[]>()
const invites = new Map<Hex, Early[]>()
recordReplaced.on(({ identityChanged }) => {
  if (!identityChanged) return
  messages.clear()
  invites.clear()
})

export function keepEarly(sender: PeerKey, { gtype, gid, body }: GroupFrame): void {
  const isInvite = gtype === G_INVITE
  const held = isInvite ? invites : messages
  const list = held.get(gid) ?? []
  const isKnown = isInvite && list.some((one) => one.sender === sender && one.frame.body.length === body.length)
  if (isKnown || list.length >= (isInvite ? INVITES_MAX : MESSAGES_MAX)) return
  held.set(gid, [...list, { sender, frame: { gtype, gid, body: body.slice() } }])
  if (held.size > PENDING_GID_MAX) held.delete(held.keys().next().value!)
}

export function forgetEarly(gid: Hex): void {
  messages.delete(gid)
  invites.delete(gid)
}

export function takeEarlyInvites(gid: Hex): Early[] {
  const list = invites.get(gid) ?? []
  invites.delete(gid)
  return list
}

/** Messages wait for the person's consent, and for the word that their author is a member. */
export function replayEarly(g: GroupRecord): void {
  const list = messages.get(g.id)
  if (!list || g.myRole === 'invited' || !g.roster.includes(state.myKey)) return
  messages.delete(g.id)
  for (const { sender, frame } of list) {
    if (frame.gtype === G_DEL) hearDelete(g, sender, frame.body)
    else if (g.roster.includes(sender)) hearMessage(g, sender, frame)
    else keepEarly(sender, frame)
  }
}

/** From a member, for somebody who is in the group. */
export function hearMessage(g: GroupRecord, sender: PeerKey, frame: GroupFrame): void {
  if (frame.gtype === G_MEDIA) hearFile(g, sender, frame)
  else hearText(g, sender, frame)
}
