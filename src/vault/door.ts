/** The typed door while the rooms behind it are being built: every name below moves to its own file, unchanged. */
import type { StoredRecord, KdfMarker, RecordHeader, VaultPick } from './types.ts'

const unbuilt = (name: string): never => {
  throw new Error(name + ': not built yet')
}

// ── Saving ───────────────────────────────────────────────────────────────────────────────────────────────────────
// What came of a save stands in `run.saveWedged` (src/state/run.ts), not in a return value.

/** Marks the state changed; at most one write a second. Never raises. */
export function save(_tag?: string): void { unbuilt('save') }
/** For state that is safe to replay: rides the next write, at the latest after 30 s. */
export function saveSoft(_tag?: string): void { unbuilt('saveSoft') }
/** Seals and writes at once. The write is proven only when `vaultDurable` says so. */
export function saveNow(_tag?: string): void { unbuilt('saveNow') }
/** Writes now what waits for its second; for a page that is about to go. */
export function saveFlush(): void { unbuilt('saveFlush') }
/** Forgets what waits, writing nothing. */
export function saveDrop(): void { unbuilt('saveDrop') }
/**
 * Writes and waits until the disk has it. True: a killed browser cannot come back with less than this. Await it before
 * bytes leave that were sealed with newly spent state. Always false in a read-only tab.
 */
export async function saveAhead(_tag?: string): Promise<boolean> { return unbuilt('saveAhead') }
/** After `keys.vaultKey` changed: true when the record under the new key is on the disk, so the old key may die. */
export async function saveKeySwap(): Promise<boolean> { return unbuilt('saveKeySwap') }
/** The gate before a deposit and before the spool is opened: true once every write issued so far is on the disk. */
export async function vaultDurable(_ticket?: number): Promise<boolean> { return unbuilt('vaultDurable') }
export function vaultInFlight(): boolean { return unbuilt('vaultInFlight') }
export async function vaultSettle(_ms?: number): Promise<boolean> { return unbuilt('vaultSettle') }
/** The last write is proven, as far as can be said without waiting. */
export function verifyPersisted(): boolean { return unbuilt('verifyPersisted') }
/** Every commit of a send ratchet and every replaced session calls it: a rolled-back record is noticed by it. */
export function vgenBump(): void { unbuilt('vgenBump') }

// ── The record ───────────────────────────────────────────────────────────────────────────────────────────────────

/** Before anything is opened: which stored copy counts. Reads only. */
export async function vaultBootPick(): Promise<VaultPick> { return unbuilt('vaultBootPick') }
/** Adopts a pick as the one this run continues: versions, length and header. */
export function adoptPick(_pick: VaultPick): void { unbuilt('adoptPick') }
export function stateToInner(): string { return unbuilt('stateToInner') }
/** Decodes and checks everything, then replaces the state in one go. Raises with the old state untouched. */
export function loadInner(_text: string): void { unbuilt('loadInner') }
export function hdrOf(_record: unknown): RecordHeader | null { return unbuilt('hdrOf') }
/** A password protects the account. A record sealed under the device secret opens without one and does not count. */
export function hasVault(): boolean { return unbuilt('hasVault') }
export function vaultBlobDecode(_record: Pick<StoredRecord, 'blob' | 'fmt'>): Uint8Array | null { return unbuilt('vaultBlobDecode') }
/** Reads the stored record again under the key in memory. False: another key, a wipe or damage. */
export async function rehydrateFromVault(): Promise<boolean> { return unbuilt('rehydrateFromVault') }
/** The boot check for a record older than this device already wrote. The writer only. */
export async function vgenCheck(): Promise<void> { unbuilt('vgenCheck') }
/** Deletes the durable copy behind any write in flight, and leaves a mark that survives a killed browser. */
export async function vaultClearNative(): Promise<boolean> { return unbuilt('vaultClearNative') }
/** After a wipe: waits for the pending clear, at most 1.5 s, then reloads. */
export async function wipeReload(): Promise<void> { unbuilt('wipeReload') }

// ── Keys ─────────────────────────────────────────────────────────────────────────────────────────────────────────

/** Live secrets. `vaultKey` seals the record: the device secret, or the password's key while `vaultSaltHex` is set. */
export const keys = {
  vaultKey: null as Uint8Array | null,
  vaultSaltHex: null as string | null,
  /** The live key came from the old derivation of a record without a marker. */
  vaultKdfLegacy: false,
  deviceSecret: null as Uint8Array | null,
}
export async function deriveKey(_pw: string, _salt: Uint8Array): Promise<Uint8Array> { return unbuilt('deriveKey') }
export async function deriveInteractiveKey(_pw: string, _salt: Uint8Array): Promise<Uint8Array> { return unbuilt('deriveInteractiveKey') }
/** The key that opens a record with this marker. */
export async function deriveVaultKey(_pw: string, _salt: Uint8Array, _kdf?: KdfMarker | null, _dom?: 'vault' | 'panic'): Promise<Uint8Array> { return unbuilt('deriveVaultKey') }
/** The key for a record about to be made or re-keyed. */
export async function deriveNewVaultKey(_pw: string, _salt: Uint8Array): Promise<Uint8Array> { return unbuilt('deriveNewVaultKey') }
export async function deriveBackupKey(_pw: string, _salt: Uint8Array, _kdf?: Partial<KdfMarker>): Promise<Uint8Array> { return unbuilt('deriveBackupKey') }
export async function derivePsk(_pass: string, _aSign: Uint8Array, _bSign: Uint8Array): Promise<Uint8Array> { return unbuilt('derivePsk') }
/** One slice of a hold mark's proof of work; empty bytes: not found in this slice. */
export async function grindHold(_mb: Uint8Array, _until: number, _bits: number, _start: number, _iters: number): Promise<Uint8Array> { return unbuilt('grindHold') }
/** The text of the first rule a new password breaks, or null. */
export function checkPassStrength(_pw: string): string | null { return unbuilt('checkPassStrength') }
export function argonWorkerPrecheck(): void { unbuilt('argonWorkerPrecheck') }
/** Gives the derivation's memory back; after every unlock by password. */
export function _terminateArgonWorker(): void { unbuilt('_terminateArgonWorker') }
/** Reads or makes the device secret; null when the store gives no answer, which never means that there is none. */
export async function idbDeviceSecret(): Promise<Uint8Array | null> { return unbuilt('idbDeviceSecret') }
/** `sos`: the record as loaded before the key swap, or null to drop it. */
export async function rotateDeviceSecret(_sos: unknown): Promise<boolean> { return unbuilt('rotateDeviceSecret') }

// The remembered session key: a password vault that opens without asking.
export function rememberCfg(): boolean { return unbuilt('rememberCfg') }
export function setRememberCfg(_on: boolean): void { unbuilt('setRememberCfg') }
export function sessKeyWrite(_opts?: { rekey?: boolean }): void { unbuilt('sessKeyWrite') }
export function sessKeyClear(): void { unbuilt('sessKeyClear') }
/** Opens the record with the remembered key and makes it the live one. The caller closes its screens. */
export async function trySessUnlockWrapped(_record: StoredRecord): Promise<string | null> { return unbuilt('trySessUnlockWrapped') }

// ── One writer among the open tabs ───────────────────────────────────────────────────────────────────────────────

/** A read-only tab, an undecided one included: asked first by everything that changes shared state. */
export function amSecondary(): boolean { return unbuilt('amSecondary') }
/** After the state was loaded, before the first write or poll: at most 1.5 s. */
export async function awaitWriterRole(): Promise<void> { unbuilt('awaitWriterRole') }
/** Called again by all work in flight when it ends while `run._yieldPending` is set. */
export function yieldWriterLock(_requeue?: boolean): void { unbuilt('yieldWriterLock') }
export function relayBusy(): boolean { return unbuilt('relayBusy') }
/** Brings the own key, address and card in line with the account in memory. */
export function syncIdentity(): void { unbuilt('syncIdentity') }
export function broadcastWipe(): void { unbuilt('broadcastWipe') }
/** Posts to the other tabs; false without the facility. */
export function tellTabs(_message: { type: string; [field: string]: unknown }): void { unbuilt('tellTabs') }
/** Starts the tick, the page's life-cycle flushes and the talk between tabs; gives their end. */
export function startVault(): () => void { return unbuilt('startVault') }
