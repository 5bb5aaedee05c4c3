/**
 * Fetches of session mailboxes of the first form, built one session at a time. The client plans its polls with
 * `MultiFetch`; these serve whoever polls counter by counter.
 */
import { gConcat } from '../base/bytes.ts'
import { encodeRequest, FETCH_SLOTS } from '../wire/index.ts'
import { boxId, fetchEntry, sessionBoxes, type Boxes } from './proofs.ts'
import { shuffled } from './shuffle.ts'

/** Counters that one batch may ask for; the other slots are decoys. */
const WINDOW_MAX = 16

function withBoxes<T>(session: Uint8Array, sender: Uint8Array, receiver: Uint8Array, work: (boxes: Boxes) => T): T {
  const boxes = sessionBoxes(session, sender, receiver)
  try {
    return work(boxes)
  } finally {
    boxes.wipe()
  }
}

/** Unproven: only the two parties can know the id. */
export function req_fetch_session(session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, n: bigint): Uint8Array {
  return withBoxes(session, peer_sign, my_sign, (boxes) => encodeRequest({ kind: 'FetchMany', ids: [boxId(boxes, 'deposit', n)] }))
}

export function req_fetch_session_proof(
  session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, n: bigint, relay_pub: Uint8Array,
): Uint8Array {
  return withBoxes(session, peer_sign, my_sign, (boxes) =>
    encodeRequest({ kind: 'FetchManyProof', entries: fetchEntry(boxes, 'deposit', n, relay_pub) }))
}

/** The one mailbox of sessions from before each message had its own. */
export function req_fetch_session_static(session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array): Uint8Array {
  return withBoxes(session, peer_sign, my_sign, (boxes) => encodeRequest({ kind: 'FetchMany', ids: [boxId(boxes, 'constant', 0)] }))
}

/** A window of counters at once. What it has room for beside them goes to mailboxes from me to myself, always empty. */
function batch<T>(
  session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, from: number, count: number, ask: (boxes: Boxes, n: number) => T,
): T[] {
  const wanted = Math.min(count >>> 0, WINDOW_MAX)
  const run = (length: number) => Array.from({ length }, (_, i) => from + i)
  return withBoxes(session, peer_sign, my_sign, (real) => withBoxes(session, my_sign, my_sign, (decoys) => shuffled([
    ...run(wanted).map((n) => ask(real, n)),
    ...run(FETCH_SLOTS - wanted).map((n) => ask(decoys, n)),
  ])))
}

export function req_fetch_many(session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, from: number, count: number): Uint8Array {
  const ids = batch(session, peer_sign, my_sign, from, count, (boxes, n) => boxId(boxes, 'deposit', n))
  return encodeRequest({ kind: 'FetchMany', ids })
}

export function req_fetch_many_proof(
  session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, from: number, count: number, relay_pub: Uint8Array,
): Uint8Array {
  const entries = batch(session, peer_sign, my_sign, from, count, (boxes, n) => fetchEntry(boxes, 'deposit', n, relay_pub))
  return encodeRequest({ kind: 'FetchManyProof', entries: gConcat(...entries) })
}
