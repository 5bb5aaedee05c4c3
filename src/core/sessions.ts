/** Established sessions: sealing one frame into a ready deposit, opening one, and what the client asks of a session. */

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export interface SendMsg {
  readonly kit2: Uint8Array
  readonly legacyRequest: Uint8Array
  readonly refreshed: boolean
  readonly request: Uint8Array
  readonly session: Uint8Array
  readonly usedHybrid: boolean
  free(): void
}

export interface CryptResult {
  readonly data: Uint8Array
  readonly session: Uint8Array
  free(): void
}

export function set_delivery_v2(_on: boolean): void {
  unbuilt()
}

export function delivery_v2(): boolean {
  return unbuilt()
}

export function send_message_ext(
  _session: Uint8Array,
  _peer_sign: Uint8Array,
  _peer_dh: Uint8Array,
  _my_sign: Uint8Array,
  _plaintext: Uint8Array,
  _ctr: bigint,
  _peer_pq: Uint8Array,
  _peer_pq_gen: number,
  _peer_pq_learned_ms: number,
  _now_ms: number,
  _my_pq_gen: number,
  _my_pq: Uint8Array,
  _refresh: boolean,
  _ext: Uint8Array,
  _bell?: Uint8Array,
): SendMsg {
  return unbuilt()
}

export function send_message(
  _session: Uint8Array,
  _peer_sign: Uint8Array,
  _peer_dh: Uint8Array,
  _my_sign: Uint8Array,
  _plaintext: Uint8Array,
  _ctr: bigint,
  _legacy: boolean,
  _peer_pq: Uint8Array,
  _peer_pq_gen: number,
  _peer_pq_learned_ms: number,
  _now_ms: number,
  _my_pq_gen: number,
  _my_pq: Uint8Array,
  _refresh: boolean,
  _bell?: Uint8Array,
): SendMsg {
  return unbuilt()
}

export function session_encrypt(_session: Uint8Array, _plaintext: Uint8Array): CryptResult {
  return unbuilt()
}

export function session_decrypt(_session: Uint8Array, _message: Uint8Array): CryptResult {
  return unbuilt()
}

export function session_seed(_session: Uint8Array): Uint8Array {
  return unbuilt()
}

export function session_sid(_session: Uint8Array): Uint8Array {
  return unbuilt()
}

export function session_recv_mailbox(
  _session: Uint8Array,
  _peer_sign: Uint8Array,
  _my_sign: Uint8Array,
  _n: number,
): Uint8Array {
  return unbuilt()
}

export function session_clear_skipped(_session: Uint8Array): Uint8Array {
  return unbuilt()
}
