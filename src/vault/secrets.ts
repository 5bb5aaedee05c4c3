/**
 * Live secrets of this page. `vaultKey` seals the record: the device secret itself, or a password's key while
 * `vaultSaltHex` is set. Locking fills them with zeros and reloads.
 */
export const keys = {
  vaultKey: null as Uint8Array | null,
  vaultSaltHex: null as string | null,
  /** The live key came from the old derivation of a record without a marker; the record keeps that form until it is re-keyed. */
  vaultKdfLegacy: false,
  deviceSecret: null as Uint8Array | null,
}
