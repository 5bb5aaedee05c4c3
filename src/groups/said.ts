/** What members say, at somebody who is in the group: at once, or once it is known who says it and the person has joined. */
import { hasJoined } from '../state/membership.ts'
import type { GroupRecord, PeerKey } from '../state/types.ts'
import { takeEarly, type Early } from './early.ts'
import { hearFile } from './files.ts'
import { G_DEL, G_INVITE, G_MEDIA, type GroupFrame } from './frames.ts'
import { hearDelete, hearText } from './talk.ts'

export function hearSaid(g: GroupRecord, sender: PeerKey, frame: GroupFrame): void {
  if (frame.gtype === G_DEL) hearDelete(g, sender, frame.body)
  else if (frame.gtype === G_MEDIA) hearFile(g, sender, frame)
  else hearText(g, sender, frame)
}

export function replayEarly(g: GroupRecord): void {
  if (!hasJoined(g)) return
  const isClear = ({ sender, frame: { gtype } }: Early): boolean => gtype === G_DEL || (gtype !== G_INVITE && g.roster.includes(sender))
  for (const { sender, frame } of takeEarly(g.id, isClear)) hearSaid(g, sender, frame)
}
