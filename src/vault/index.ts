/** The sealed record, saving, keys, and the one writer among the open tabs: what other folders may call. */
export * from './door.ts'
export { plugVault, type VaultPorts } from './ports.ts'
export type { KdfMarker, RecordHeader, StoredRecord, VaultPick } from './types.ts'
