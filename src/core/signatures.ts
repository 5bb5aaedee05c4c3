/** Statements that the identity key vouches for, each in its own domain, and the number that two people compare. */
const unbuilt = (): never => {
  throw new Error('not built yet')
}

export function group_sign(_account: Uint8Array, _message: Uint8Array): Uint8Array {
  return unbuilt()
}
export function zcc_sign(_account: Uint8Array, _message: Uint8Array): Uint8Array {
  return unbuilt()
}
export function intro_sign(_account: Uint8Array, _request: Uint8Array): Uint8Array {
  return unbuilt()
}
export function group_verify(_key: Uint8Array, _message: Uint8Array, _signature: Uint8Array): boolean {
  return unbuilt()
}
export function safety_number(_account: Uint8Array, _peerSign: Uint8Array): string {
  return unbuilt()
}
export function kt_leaf_hash(_uin: bigint, _key: Uint8Array, _seq: bigint): Uint8Array {
  return unbuilt()
}
export function kt_verify_inclusion(
  _uin: bigint, _key: Uint8Array, _seq: bigint, _index: number, _treeSize: number, _proof: Uint8Array, _root: Uint8Array,
): boolean {
  return unbuilt()
}
