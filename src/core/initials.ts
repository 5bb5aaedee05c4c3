/** First contact, the initiator's side: PQXDH against the peer's prekey bundle, the first frame, the queue deposit. */

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export interface SendInit {
  readonly eph: Uint8Array
  readonly inner: Uint8Array
  readonly oneTimeId: number | undefined
  readonly peer_dh: Uint8Array
  readonly peer_pq: Uint8Array
  readonly peer_pq_gen: number
  readonly peer_sign: Uint8Array
  readonly prekeyId: number
  readonly request: Uint8Array
  readonly session: Uint8Array
  free(): void
}

export interface InitResult {
  readonly initial: Uint8Array
  readonly message: Uint8Array
  readonly session: Uint8Array
  free(): void
}

export function send_initiate_queue_ext(
  _account: Uint8Array,
  _expected_account: Uint8Array,
  _peer_bundle: Uint8Array,
  _queue_id: Uint8Array,
  _write_token: Uint8Array,
  _require_pow: boolean,
  _plaintext: Uint8Array,
  _ext: Uint8Array,
  _my_route: Uint8Array,
  _ep: number,
  _use_otk: boolean,
): SendInit {
  return unbuilt()
}

export function send_initiate_queue(
  _account: Uint8Array,
  _expected_account: Uint8Array,
  _peer_bundle: Uint8Array,
  _queue_id: Uint8Array,
  _write_token: Uint8Array,
  _require_pow: boolean,
  _plaintext: Uint8Array,
): SendInit {
  return unbuilt()
}

export function send_initiate(
  _account: Uint8Array,
  _expected_account: Uint8Array,
  _peer_bundle: Uint8Array,
  _plaintext: Uint8Array,
): SendInit {
  return unbuilt()
}

export function session_initiate(
  _account: Uint8Array,
  _expected_account: Uint8Array,
  _peer_bundle: Uint8Array,
  _plaintext: Uint8Array,
): InitResult {
  return unbuilt()
}

export function reseal_initial(
  _inner: Uint8Array,
  _peer_dh: Uint8Array,
  _peer_pq: Uint8Array,
  _peer_pq_gen: number,
  _queue_id: Uint8Array,
  _write_token: Uint8Array,
  _require_pow: boolean,
): Uint8Array {
  return unbuilt()
}
