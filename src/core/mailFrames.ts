/** Delivery v2 frames: the deposit of a queued frame at each attempt, cover deposits, and what relays answer. */

const unbuilt = (): never => {
  // Thrown when a function is called, not when the module loads, so importing it for the types
  // alone does no harm.
  throw new Error('not built yet')
}

/**
 * `get` and `raw` may give undefined, so a caller has to check the result even for an index below
 * `len`.
 */
export interface Mail2Fetched {
  readonly isFetch2: boolean
  readonly keepD: number
  readonly left: boolean
  readonly len: number
  readonly is_empty: boolean
  get(i: number): Uint8Array | undefined
  raw(i: number): Uint8Array | undefined
  free(): void
}

export function mail2_fetch(_resp: Uint8Array): Mail2Fetched {
  return unbuilt()
}

export function mail2_answer(_pt: Uint8Array): number {
  return unbuilt()
}

/**
 * The leading underscores keep the compiler's check for unused parameters quiet, while the
 * signature stays complete for callers.
 */
export function mail2_frame_req(
  _kit: Uint8Array,
  _cached: Uint8Array,
  _peer_pq: Uint8Array,
  _peer_pq_gen: number,
  _peer_pq_learned_ms: number,
  _now_ms: number,
  _classical_ok: boolean,
): Uint8Array {
  return unbuilt()
}

export function mail2_cover_deposit(
  _now_ms: number,
  _peer_pq_gen: number,
  _peer_has_pq: boolean,
  _peer_pq_learned_ms: number,
): Uint8Array {
  return unbuilt()
}
