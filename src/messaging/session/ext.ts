/**
 * The session-control record that rides inside every frame and initiate: entries of type, length and value. A type of 0
 * ends it, so the core's zero padding to one size reads as the end. Unknown entries are stepped over by their length.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey, RekeyClaim } from '../../state/types.ts'
import { pskTag } from '../payload/psk-tag.ts'
import { isMid } from './mids.ts'
import { ackBytes, midsToTell, retOnly } from './received.ts'

/** The message id of the user message the frame carries. */
const X_MID = 1
export const X_ACK = 2
/** Resends that arrived as duplicates, or the message of an initiate that lost. */
export const X_MIDACK = 3
/** On initiates: this one answers your dead initiate (kind 1) or supersedes our session (kind 0). */
const X_RK = 5
export const X_PSKT = 7
/** The sender's build strips bell tails. */
export const X_TAIL = 8
/** Every frame's record is padded to this, so an acknowledgement never changes a frame's size. */
const X_FRAME_LEN = 72

function xPut(out: number[], type: number, value: ArrayLike<number> = []): void {
  out.push(type, value.length, ...Array.from(value))
}

/** The first entry of the type; nothing in a record that breaks off before it. */
export function xGet(ext: Uint8Array, type: number): Uint8Array | undefined {
  for (let at = 0; at + 2 <= ext.length && ext[at];) {
    const end = at + 2 + ext[at + 1]!
    if (end > ext.length) return undefined
    if (ext[at] === type) return ext.subarray(at + 2, end)
    at = end
  }
  return undefined
}

export function extFor(peer: PeerKey, mid?: Hex): Uint8Array {
  const out: number[] = []
  const quiet = state.selfStatus === 'invisible'
  const ack = quiet ? retOnly(peer) : ackBytes(peer)
  if (ack) xPut(out, X_ACK, ack)
  if (isMid(mid)) xPut(out, X_MID, unhex(mid))
  const c = state.contacts[peer]
  xPut(out, X_PSKT, c?.psk ? pskTag(c) : new Uint8Array(4))
  xPut(out, X_TAIL)
  const told = !quiet && out.length + 18 <= X_FRAME_LEN ? midsToTell(peer, 2) : []
  if (told.length) xPut(out, X_MIDACK, unhex(told.join('')))
  return Uint8Array.from(out)
}

export function extInit(mid?: Hex, claim?: RekeyClaim): Uint8Array {
  const out: number[] = []
  if (isMid(mid)) xPut(out, X_MID, unhex(mid))
  xPut(out, X_TAIL)
  if ((claim?.k === 0 || claim?.k === 1) && /^[0-9a-f]{16,64}$/.test(claim.v)) {
    const value = new Uint8Array(33)
    value[0] = claim.k
    value.set(unhex(claim.v).subarray(0, 32), 1)
    xPut(out, X_RK, value)
  }
  return Uint8Array.from(out)
}

export function midOf(ext: Uint8Array): Hex | undefined {
  const value = xGet(ext, X_MID)
  return value?.length === 8 ? hex(value) : undefined
}

/** `v`: the ephemeral key of a dead initiate (`k` 1), or the id of a superseded session (`k` 0). */
export function rkOf(ext: Uint8Array): { k: 0 | 1; v: Hex } | undefined {
  const value = xGet(ext, X_RK)
  if (value?.length !== 33 || value[0]! > 1) return undefined
  return value[0] === 1 ? { k: 1, v: hex(value.subarray(1)) } : { k: 0, v: hex(value.subarray(1, 9)) }
}
