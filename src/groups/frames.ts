/**
 * Group frames: bodies of ordinary sealed frames, one for each member. A relay sees mail between two people.
 *
 *   head:            GROUP 1 | version 1 | type 1 | group id 16
 *   text and media:  clock 8 | counter 4 | timer 1 | chain head 8 | its hash 32 | then the kind and the body, or the file
 * Clocks, counters and sequence numbers are little-endian, two-byte lengths big-endian.
 */
import { enc, gConcat, hex, readU32le, readU64le, u16be, u32le, u64le, unhex, ZERO32 } from '../base/bytes.ts'
import { now } from '../base/time.ts'
import { CAP_GROUP, GROUP } from '../messaging/index.ts'
import { state } from '../state/state.ts'
import type { GroupRecord, Hex, Message, PeerKey } from '../state/types.ts'
import { armSweep } from '../store/index.ts'
import { G_PAYLOAD_MAX } from './layout.ts'
import { LEAVE_SIZE } from './overlays.ts'

const GVER = 1
export const G_MSG = 0
export const G_MEMB = 1
export const G_SYNCREQ = 2
/** Nobody sends it; read like `G_MEMB`. */
export const G_SYNCRESP = 3
export const G_MEDIA = 4
export const G_LEAVE = 5
export const G_DEL = 6
export const G_INVITE = 7

const HEAD = 19
/** Chain events that travel together, their lengths included. */
const GFRAME_MAX = 32_768
const EVENTS_MAX = 255
/** The largest event with its length. */
const EVENT_MAX = 2 + 110 + G_PAYLOAD_MAX + 64

export const gFrameHead = (gtype: number, gid: Hex): Uint8Array => gConcat(Uint8Array.of(GROUP, GVER, gtype), unhex(gid))

function messageHead(gtype: number, g: GroupRecord, lamport: number, ctr: number, ttlCode: number): Uint8Array {
  return gConcat(
    gFrameHead(gtype, g.id), u64le(lamport), u32le(ctr), Uint8Array.of(ttlCode), u64le(Math.max(0, g.headSeq)),
    g.headHash ? unhex(g.headHash) : ZERO32,
  )
}
/** `bodyKind`: 0 text, 1 a reply with its quote. */
export const gMsgFrame = (
  g: GroupRecord, lamport: number, ctr: number, ttlCode: number, bodyKind: number, body: Uint8Array,
): Uint8Array => gConcat(messageHead(G_MSG, g, lamport, ctr, ttlCode), Uint8Array.of(bodyKind), u16be(body.length), body)

export function gMediaFrame(g: GroupRecord, lamport: number, ctr: number, ttlCode: number, metaJson: string): Uint8Array {
  const meta = enc(metaJson)
  return gConcat(messageHead(G_MEDIA, g, lamport, ctr, ttlCode), u16be(meta.length), meta)
}

export const gDelFrame = (gid: Hex, author: PeerKey, ctr: number, digest: Hex): Uint8Array =>
  gConcat(gFrameHead(G_DEL, gid), unhex(author), u32le(ctr), unhex(digest))

export const gSyncReqFrame = (gid: Hex, have: number): Uint8Array => gConcat(gFrameHead(G_SYNCREQ, gid), u64le(Math.max(0, have)))

/** Whole events only: each frame can be applied by itself, in any order. */
export function gMembFrames(gid: Hex, wires: readonly Hex[]): Uint8Array[] {
  const batches: Uint8Array[][] = []
  let size = Infinity
  for (const event of wires.map(unhex)) {
    const more = 2 + event.length
    if (size + more > GFRAME_MAX || batches.at(-1)!.length === EVENTS_MAX) {
      batches.push([])
      size = 0
    }
    batches.at(-1)!.push(event)
    size += more
  }
  return batches.map((batch) => gConcat(
    gFrameHead(G_MEMB, gid), Uint8Array.of(batch.length), ...batch.flatMap((event) => [u16be(event.length), event]),
  ))
}

/** What the chain does not tell: who left, and whom members brought in. */
export function gOverlayFrames({ id, left, invited }: GroupRecord): Uint8Array[] {
  const frames = (gtype: number, entries: Record<PeerKey, { wire: Hex }>) =>
    Object.values(entries).filter(({ wire }) => wire).map(({ wire }) => gConcat(gFrameHead(gtype, id), unhex(wire)))
  return [...frames(G_LEAVE, left), ...frames(G_INVITE, invited)]
}

export interface GroupFrame {
  gtype: number
  gid: Hex
  body: Uint8Array
  /** When it came, if it has waited here since. */
  at?: number | undefined
}
/** Nothing for another version, and for a frame too short for its type. */
export function gReadFrame(frame: Uint8Array): GroupFrame | undefined {
  const gtype = frame[2]!
  if (frame.length < HEAD || frame[0] !== GROUP || frame[1] !== GVER) return undefined
  const body = frame.subarray(HEAD)
  const least = LEAST_BODY[gtype]
  if (least === undefined || body.length < least || (gtype === G_LEAVE && body.length !== LEAVE_SIZE)) return undefined
  return { gtype, gid: hex(frame.subarray(3, HEAD)), body }
}
/** By type. */
const LEAST_BODY = [56, 1, 8, 1, 55, LEAVE_SIZE, 44, 146 + 34]

/** The events of a membership frame, up to the first that runs past its end. */
export function gReadMemb(body: Uint8Array): Uint8Array[] {
  const events: Uint8Array[] = []
  for (let at = 1; events.length < body[0]! && at + 2 <= body.length; ) {
    const end = at + 2 + body[at]! * 256 + body[at + 1]!
    if (end > body.length) break
    events.push(body.subarray(at + 2, end))
    at = end
  }
  return events
}

/** How much of the chain its author held. */
export const gMessageHead = ({ body }: GroupFrame): number => readU64le(body, 13)

/** Its frame was closed because it was full: another one follows, most likely. */
export const gMembGoesOn = (body: Uint8Array): boolean => body[0] === EVENTS_MAX || body.length > GFRAME_MAX - EVENT_MAX

export interface GroupMessage {
  lamport: number
  ctr: number
  ttlCode: number
  /** Of a text: 0 plain, 1 a reply. */
  kind: number
  content: Uint8Array
}
/** Of a text or a file; nothing when its content runs past the end, or is of a kind that nobody has heard of. */
export function gReadMessage({ gtype, body }: GroupFrame): GroupMessage | undefined {
  const at = gtype === G_MSG ? 54 : 53
  const kind = gtype === G_MSG ? body[53]! : 0
  const end = at + 2 + body[at]! * 256 + body[at + 1]!
  if (end > body.length || kind > 1) return undefined
  return { lamport: readU64le(body), ctr: readU32le(body, 8), ttlCode: body[12]!, kind, content: body.subarray(at + 2, end) }
}

/** The timer with which a message goes again: sending it once more makes it neither permanent nor the reverse. */
export function gTtlOf(g: GroupRecord, m: Message): number {
  if (m.expiry && m.expiry <= now()) {
    armSweep(m.expiry)
    return -1
  }
  return m.gttl ?? (m.expiry ? (g.disappearTtl ?? 0) : 0)
}

/** Left out is only who has said what it understands, without groups. */
export function peerSupportsGroup(k: PeerKey): boolean {
  const c = state.contacts[k]
  if (!c) return false
  return !state.sessions[k] || c.caps === undefined || (c.caps & CAP_GROUP) !== 0
}

/** Without a known queue the other members could not reach them. */
export function gAddEligible(k: PeerKey): boolean {
  const c = state.contacts[k]
  return !!c?.q && k !== state.myKey && !c.saved && !c.blocked && !c.unknown
}
