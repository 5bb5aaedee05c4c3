/** What wakes a client that is not polling: watch sets for the native watcher, wake tags for web push. */
import type { CoreResult } from './objects.ts'

const unbuilt = (): never => {
  throw new Error('not built yet')
}

export interface WatchSet extends CoreResult {
  readonly expect: Uint8Array
  request(i: number): Uint8Array
}

export function watch_queue(_account: Uint8Array, _label: bigint, _relays: Uint8Array): Uint8Array {
  return unbuilt()
}
export function watch_window(
  _session: Uint8Array, _peerSign: Uint8Array, _mySign: Uint8Array, _from: number, _count: number, _bellKey: Uint8Array,
  _relays: Uint8Array,
): Uint8Array {
  return unbuilt()
}
export function watch_decoys_for(_account: Uint8Array, _count: number, _relays: Uint8Array): Uint8Array {
  return unbuilt()
}
export function watch_decoys(_count: number, _relays: Uint8Array): Uint8Array {
  return unbuilt()
}
export function watch_set(_entries: Uint8Array, _relayCount: number): WatchSet {
  return unbuilt()
}
export function wake_tag_derive(_secret: Uint8Array, _message: Uint8Array): Uint8Array {
  return unbuilt()
}
