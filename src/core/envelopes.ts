/** Envelope intake: what a relay handed out, taken apart step by step, nothing consumed before `env_accept`. */

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export interface Peek {
  readonly canonId: Uint8Array
  readonly eph: Uint8Array
  readonly ext: Uint8Array
  readonly kind: 'initial' | 'message'
  readonly otkId: number | undefined
  readonly prekeyId: number
  readonly rq: Uint8Array
  readonly sender: Uint8Array
  readonly tailAware: boolean
  free(): void
}

export interface RecvInit {
  readonly account: Uint8Array
  readonly eph: Uint8Array
  readonly ext: Uint8Array
  readonly frame: Uint8Array
  readonly peer_dh: Uint8Array
  readonly peer_pq: Uint8Array
  readonly peer_pq_gen: number
  readonly peer_sign: Uint8Array
  readonly plaintext: Uint8Array
  readonly session: Uint8Array
  free(): void
}

export interface EnvMsg {
  readonly ext: Uint8Array
  readonly message: Uint8Array
  readonly refreshGen: number
  readonly refreshKey: Uint8Array
  free(): void
}

export interface AcceptResult {
  readonly account: Uint8Array
  readonly plaintext: Uint8Array
  readonly session: Uint8Array
  free(): void
}

export function env_id(_envelope: Uint8Array): Uint8Array {
  return unbuilt()
}

export function env_peek(_account: Uint8Array, _envelope: Uint8Array): Peek {
  return unbuilt()
}

export function env_accept(_account: Uint8Array, _envelope: Uint8Array): RecvInit {
  return unbuilt()
}

export function env_message(_account: Uint8Array, _envelope: Uint8Array): EnvMsg {
  return unbuilt()
}

export function env_initial_frame(_account: Uint8Array, _envelope: Uint8Array): Uint8Array {
  return unbuilt()
}

export function env_counter_in_window(
  _session: Uint8Array,
  _peer_sign: Uint8Array,
  _my_sign: Uint8Array,
  _from: number,
  _count: number,
  _env: Uint8Array,
): number {
  return unbuilt()
}

export function env_counter_in_window_v2(
  _session: Uint8Array,
  _peer_sign: Uint8Array,
  _my_sign: Uint8Array,
  _from: number,
  _count: number,
  _env: Uint8Array,
): number {
  return unbuilt()
}

export function session_accept(_account: Uint8Array, _initial: Uint8Array, _message: Uint8Array): AcceptResult {
  return unbuilt()
}
