/**
 * Somebody speaks to a group in which they, or this account, are not, as far as this device knows. One of both may hold an old copy, or
 * the word that explains it may be on its way. While the person is invisible nobody gets an answer: it would tell that they are here.
 */
import { gConcat, readU64le, unhex } from '../base/bytes.ts'
import { HOUR_MS, span } from '../base/time.ts'
import { sendControl } from '../messaging/index.ts'
import { hasJoined } from '../state/membership.ts'
import { state } from '../state/state.ts'
import type { GroupRecord, Hex, PeerKey } from '../state/types.ts'
import { askSync, inTime } from './asking.ts'
import { otherBranch } from './branches.ts'
import { keepEarly } from './early.ts'
import { G_DEL, G_LEAVE, G_SYNCREQ, gFrameHead, gMembFrames, gMessageHead, type GroupFrame } from './frames.ts'
import { isDeclined } from './invitations.ts'
import { isStranger } from './members.ts'
import { endOfInvitation, foldChain, isAdrift, isRemoved } from './roster.ts'

export function hearFromOutside(sender: PeerKey, frame: GroupFrame): void {
  const { gtype, gid, body } = frame
  const g = state.groups[gid]
  const isQuestion = gtype === G_SYNCREQ
  /** How much of the chain they hold. */
  const held = isQuestion ? readU64le(body) : gtype === G_DEL ? 0 : gMessageHead(frame)
  tellOfEnd(gid, sender, held)
  if (Object.hasOwn(state.groupWiped, gid) || (!isQuestion && isDeclined(gid))) return
  // Whoever left or was sent away stays unheard, unless they know more of the chain than its part in which they went: they may be back.
  const went = (one: GroupRecord): number => Math.max(one.left[sender]?.leaveHeadSeq ?? -1, foldChain(one).removed.get(sender) ?? -1)
  if (hasJoined(g) && held <= (isQuestion ? g.headSeq : went(g))) return
  if (!isQuestion) keepEarly(sender, frame)
  if (!g) askWhatItIs(gid, sender)
  else if (hasJoined(g) && isVisible()) askSync(gid, sender, g.headSeq)
}

const isVisible = (): boolean => state.selfStatus !== 'invisible'

/** Anybody can make up a number for a group: no stranger learns by it that this person is here. */
export function askWhatItIs(gid: Hex, sender: PeerKey): void {
  if (isVisible() && !isStranger(sender)) askSync(gid, sender, 0)
}

const told = new Map<string, number>()
/** They get the signed word by which one of both is out, once an hour. */
export function tellOfEnd(gid: Hex, member: PeerKey, held: number): void {
  const frames = isVisible() ? endFor(gid, member, held) : []
  if (frames.length && inTime(told, `${gid}/${member}`, span(HOUR_MS))) for (const frame of frames) void sendControl(member, frame, true)
}

function endFor(gid: Hex, member: PeerKey, held: number): Uint8Array[] {
  const g = state.groups[gid]
  const leave = g?.left[g.over ? state.myKey : member]
  // Who left may be the last to hold a branch that the founder's device has forgotten, and is asked back on another one.
  const last = g?.over && otherBranch(g).length ? g.log.map(({ wire }) => wire) : []
  if (leave) return [...gMembFrames(gid, last), gConcat(gFrameHead(G_LEAVE, gid), unhex(leave.wire))]
  // Whom the founder removed is not told, and who holds nothing has nothing to end.
  if (!held || (g?.creator && isRemoved(g, member))) return []
  const end = state.groupWiped[gid]
  if (typeof end === 'string') return gMembFrames(gid, [end])
  // Whom this account brought in before it heard that it may not any more: nobody else says anything of them.
  if (g?.invited[member]?.inviterHex !== state.myKey || !isAdrift(g, member)) return []
  return gMembFrames(gid, g.log.slice(held, endOfInvitation(g, member)).map(({ wire }) => wire))
}
