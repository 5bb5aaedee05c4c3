/**
 * What members sign for themselves, beside the creator's chain: that they leave, and whom they bring in. A signature proves
 * who said it; whether it counts is for the roster to decide.
 *
 *   leaving:   tag 17 | group id 16 | key 32 | head held 8 | time 8 | signature 64
 *   inviting:  tag 18 | group id 16 | key 32 | head held 8 | time 8 | payload of an added member | signature 64
 */
import { bytesEq, gConcat, readU64le, u64le } from '../base/bytes.ts'
import { now } from '../base/time.ts'
import { group_sign, group_verify } from '../core/index.ts'
import { state } from '../state/state.ts'
import { G_PAYLOAD_MAX, GTAG_INVITE, GTAG_LEAVE } from './layout.ts'

const SIGNATURE = 64
const FIXED = 64
export const LEAVE_SIZE = GTAG_LEAVE.length + FIXED + SIGNATURE

export interface LeaveOverlay {
  gid: Uint8Array
  leaver: Uint8Array
  leaveHeadSeq: number
  wire: Uint8Array
}
export interface InviteOverlay {
  gid: Uint8Array
  inviter: Uint8Array
  inviteHeadSeq: number
  ts: number
  payload: Uint8Array
  wire: Uint8Array
}

function sign(tag: Uint8Array, gid: Uint8Array, headSeq: number, ts: number, ...rest: Uint8Array[]): Uint8Array {
  const said = gConcat(tag, gid, state.mySign!, u64le(Math.max(0, headSeq)), u64le(ts), ...rest)
  return gConcat(said, group_sign(state.account!, said))
}
export const gSignLeave = (gid: Uint8Array, headSeq: number): Uint8Array => sign(GTAG_LEAVE, gid, headSeq, now())
/** `since`: when the one who signs was invited. Everybody reads invitations in the order of their times, and a clock may be slow. */
export const gSignInvite = (gid: Uint8Array, headSeq: number, payload: Uint8Array, since = 0): Uint8Array =>
  sign(GTAG_INVITE, gid, headSeq, Math.max(now(), since + 1), payload)

/** What both have in common, once its signature holds. */
function read(tag: Uint8Array, wire: Uint8Array) {
  const said = wire.subarray(0, -SIGNATURE)
  const at = tag.length
  const key = wire.subarray(at + 16, at + 48)
  if (!bytesEq(wire.subarray(0, at), tag) || !group_verify(key, said, wire.subarray(-SIGNATURE))) return undefined
  return {
    gid: wire.subarray(at, at + 16), key, headSeq: readU64le(wire, at + 48), ts: readU64le(wire, at + 56), rest: said.subarray(at + FIXED),
  }
}

export function gParseLeave(wire: Uint8Array): LeaveOverlay | undefined {
  const said = wire.length === LEAVE_SIZE ? read(GTAG_LEAVE, wire) : undefined
  return said && { gid: said.gid, leaver: said.key, leaveHeadSeq: said.headSeq, wire }
}

/** Its payload may still be nonsense. */
export function gParseInvite(wire: Uint8Array): InviteOverlay | undefined {
  const payload = wire.length - (GTAG_INVITE.length + FIXED + SIGNATURE)
  const said = payload >= 0 && payload <= G_PAYLOAD_MAX ? read(GTAG_INVITE, wire) : undefined
  return said && { gid: said.gid, inviter: said.key, inviteHeadSeq: said.headSeq, ts: said.ts, payload: said.rest, wire }
}
