/**
 * What came before it could be understood: a message ahead of the chain that explains its author or of the person's consent, an
 * invitation ahead of its group. Its sender was told that it came, and sends it to nobody again. But anybody may send such frames.
 */
import { gConcat, hex, unhex } from '../base/bytes.ts'
import { DAY_MS, now, span } from '../base/time.ts'
import { state } from '../state/state.ts'
import type { EarlyFrame, Hex, PeerKey } from '../state/types.ts'
import { save } from '../vault/index.ts'
import { G_INVITE, gFrameHead, gReadFrame, type GroupFrame } from './frames.ts'
import { isStranger } from './members.ts'

export interface Early {
  sender: PeerKey
  frame: GroupFrame
}

/** Letters of all that waits in the record: some thousand texts. */
const SIZE_MAX = 2 ** 20
/** Of it, for whom nobody here knows. */
const STRANGERS_MAX = SIZE_MAX / 8
/** What stands beside a frame. */
const FRAME_MORE = 128
/** Relays keep nothing for longer that could explain it. */
const KEPT_MS = 30 * DAY_MS
/** Friends who are away in turns hear a question, and are heard, only after months. */
const FRIENDS_MS = 4 * KEPT_MS

const read = ({ from, frame, at }: EarlyFrame): Early => ({ sender: from, frame: { ...gReadFrame(unhex(frame))!, at } })
const isNobodys = (gid: Hex, { from }: EarlyFrame): boolean => isStranger(from) && !state.groups[gid]?.roster.includes(from)

export function keepEarly(sender: PeerKey, { gtype, gid, body }: GroupFrame): void {
  const frame = hex(gConcat(gFrameHead(gtype, gid), body))
  const list = state.groupsEarly[gid] ?? []
  if (list.some((one) => one.from === sender && one.frame === frame)) return
  state.groupsEarly[gid] = [...list, { from: sender, frame, at: now() }]
  forgetUnexplained()
  makeRoom(STRANGERS_MAX, isNobodys)
  makeRoom(SIZE_MAX, () => true)
  save('group-early')
}

/** The oldest of the group that takes the most goes: none crowds out another. */
function makeRoom(most: number, isMeant: (gid: Hex, one: EarlyFrame) => boolean): void {
  for (;;) {
    const sizes = Object.entries(state.groupsEarly).map(([gid, frames]) =>
      ({ gid, size: frames.reduce((sum, one) => sum + (isMeant(gid, one) ? one.frame.length + FRAME_MORE : 0), 0) }))
    if (sizes.reduce((sum, { size }) => sum + size, 0) <= most) return
    const { gid } = sizes.reduce((one, other) => (other.size > one.size ? other : one))
    const first = state.groupsEarly[gid]!.find((one) => isMeant(gid, one))
    keepOnly(gid, (one) => one !== first)
  }
}

/** True when something has gone. */
function keepOnly(gid: Hex, isKept: (one: EarlyFrame) => boolean): boolean {
  const held = state.groupsEarly[gid] ?? []
  const left = held.filter(isKept)
  if (left.length) state.groupsEarly[gid] = left
  else delete state.groupsEarly[gid]
  return left.length < held.length
}

/** Members who had not heard that this account left may have said it, too. True when something has changed. */
export const forgetUnexplained = (): boolean => Object.keys(state.groupsEarly).filter((gid) =>
  keepOnly(gid, (one) => now() - (one.at ?? now()) < span(isNobodys(gid, one) ? KEPT_MS : FRIENDS_MS))).length > 0

export const earlyOf = (gid: Hex): Early[] => (state.groupsEarly[gid] ?? []).map(read)

export function forgetEarly(gid: Hex): void {
  delete state.groupsEarly[gid]
}

export function takeEarly(gid: Hex, isWanted: (early: Early) => boolean): Early[] {
  const taken = earlyOf(gid).filter(isWanted)
  keepOnly(gid, (one) => !isWanted(read(one)))
  return taken
}
export const takeEarlyInvites = (gid: Hex): Early[] => takeEarly(gid, ({ frame }) => frame.gtype === G_INVITE)
