/** What an envelope held goes to its owner, and is not lost if this device ends meanwhile. */
import { hex } from '../../base/bytes.ts'
import { state } from '../../state/state.ts'
import type { Hex, OpenedFrame, PeerKey } from '../../state/types.ts'
import { deliverPayload, storesLater } from './dispatch.ts'

const SEEN_FRAMES = 128

/** Where an envelope was fetched: the peer's session mailbox and counter, or an own queue. */
export interface Origin {
  /** Whose rotating mailbox, the counter it was asked at, and the session that counter belongs to. */
  rk?: PeerKey
  rn?: number
  sd?: Hex
  /** Label of the own delivery queue. */
  via?: number
  /** A constant mailbox of an older build. */
  st?: PeerKey
  op?: OpenedFrame
  done?: 1
}

/** What the drain learns besides: the id shared by copies with another tail, and whether it may be acknowledged. */
export interface Acceptance {
  id?: Hex
  /** Its payload was delivered or is held locked. Relays may drop it then, so nothing wider ever sets this. */
  ok?: boolean
  /** Dropped for now: the same bytes may come again later. */
  again?: boolean
}

export interface Opened {
  peer: PeerKey
  payload: Uint8Array
  psk: boolean | undefined
  rctr: number
  mid: Hex | undefined
  /** The session-control record that came with it. */
  ext?: Uint8Array
}

/**
 * A save may come while the owner still stores what it got, and the saved session opens the frame no more. So the spool
 * keeps the payload until the owner is done; after a crash it gets it again.
 */
export async function deliver(entry: Origin, { peer, payload, psk, rctr, mid, ext }: Opened): Promise<void> {
  if (storesLater(payload)) entry.op = { peer, d: hex(payload), r: rctr, ...(psk !== undefined && { w: psk }) }
  try {
    await deliverPayload(peer, payload, psk, rctr, mid, ext)
  } finally {
    delete entry.op
  }
}

/** By its fingerprint, since the same frame may come again in another envelope. */
export function noteFrame(peer: PeerKey, key: string): void {
  state.seenFrames[peer] = [...(state.seenFrames[peer] ?? []), key].slice(-SEEN_FRAMES)
}
