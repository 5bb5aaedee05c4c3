/** The typed door while the rooms behind it are being built: every name below moves to its own file, unchanged. */
import type { Contact, Message, PeerKey } from '../state/types.ts'

const unbuilt = (name: string): never => {
  throw new Error(name + ': not built yet')
}

// ── Lines of a conversation ──────────────────────────────────────────────────────────────────────────────────────

/** Appends a line and gives its record, to which the caller adds fields. Neither saves nor repaints. */
export function addMessage(_key: PeerKey, _who: Message['who'], _text: string, _expiry?: number, _psk?: unknown): Message | undefined { return unbuilt('addMessage') }
/** A record for a stranger who writes first; for a known contact only the key-agreement key is taken over. */
export function ensureContact(_key: PeerKey, _sign: Uint8Array, _dh?: Uint8Array | null): void { unbuilt('ensureContact') }
/** Whoever sets an `expiry` tells it here. */
export function armSweep(_expiry: number | undefined): void { unbuilt('armSweep') }
export function sweepExpired(): void { unbuilt('sweepExpired') }
/** Local ids of bubbles that are fading out. */
export const dissolving = new Set<string>()
export const DISSOLVE_MS = 1050

// ── Older history ────────────────────────────────────────────────────────────────────────────────────────────────

export const RECENT_CAP = 400
/** After every append: older messages go to the archive, and leave the live list once they lie there. */
export function capMessages(_c: Contact, _k: PeerKey, _cap?: number): void { unbuilt('capMessages') }
export async function archiveSweep(): Promise<number> { return unbuilt('archiveSweep') }
/** Puts one page of older messages before `_older`; false when there is nothing more. */
export async function loadOlder(_k: PeerKey): Promise<boolean> { return unbuilt('loadOlder') }
export async function archFind(_k: PeerKey, _pred: (m: Message) => boolean): Promise<[key: string, m: Message] | null> { return unbuilt('archFind') }
export async function archDelete(_recordKey: string): Promise<boolean> { return unbuilt('archDelete') }
export async function archDelMsg(_k: PeerKey, _seq: number): Promise<boolean> { return unbuilt('archDelMsg') }
export async function archDropMsgId(_k: PeerKey, _id: string): Promise<boolean> { return unbuilt('archDropMsgId') }
/** False: the history may still lie there; ask again later. */
export async function archDeleteContact(_k: PeerKey): Promise<boolean> { return unbuilt('archDeleteContact') }

// ── Stored files ─────────────────────────────────────────────────────────────────────────────────────────────────

/** Made on first use. */
export function ensureFileKey(): Uint8Array { return unbuilt('ensureFileKey') }
export async function idbDelFile(_id: string): Promise<void> { unbuilt('idbDelFile') }

// ── After a rollback, an import or a return ──────────────────────────────────────────────────────────────────────

export function abandonAllSessions(): void { unbuilt('abandonAllSessions') }
export function queueReinitAll(): void { unbuilt('queueReinitAll') }

// ── Names and addresses ──────────────────────────────────────────────────────────────────────────────────────────

/** An address in few letters: the first six, "…", the last four. */
export function short(_addr: string): string { return unbuilt('short') }
export function addrOf(_c: Contact | undefined): string { return unbuilt('addrOf') }
export function legacyShortOf(_sign: Uint8Array): string { return unbuilt('legacyShortOf') }
export function isLegacyAutoName(_name: string, _sign: Uint8Array): boolean { return unbuilt('isLegacyAutoName') }
/** The address a contact's card shows and shares. */
export function cardOf(_c: Contact | undefined): string { return unbuilt('cardOf') }
export function nameOf(_c: Contact | undefined): string { return unbuilt('nameOf') }
export function nameOfKey(_key: PeerKey): string { return unbuilt('nameOfKey') }
export function canon(_text: string): string { return unbuilt('canon') }
export function canonContact(_text: string): string { return unbuilt('canonContact') }
export interface ParsedLink {
  ok: boolean
  err: string
  form: string
  kind: string
  canon: string
  legacy: boolean
  start: string
  has_start: boolean
  zone: string
  label: string
  sub: string
  path: string
}
export function linkParse(_text: string | undefined): ParsedLink | null { return unbuilt('linkParse') }
export function linkAddr(_text: string | undefined): ParsedLink | null { return unbuilt('linkAddr') }
/** The one sentence for a link that is no usable address; null for a usable one. */
export function addrErrText(_link: ParsedLink | null): string | null { return unbuilt('addrErrText') }
export async function openNameRef(_link: ParsedLink): Promise<void> { unbuilt('openNameRef') }
export function avatarColor(_seed: string): string { return unbuilt('avatarColor') }
export function colorOf(_c: Contact): string { return unbuilt('colorOf') }
export function colorOfKey(_sign: Uint8Array): string { return unbuilt('colorOfKey') }
export function myColor(): string { return unbuilt('myColor') }
export function initials(_name: string | undefined): string { return unbuilt('initials') }

// ── Times in words ───────────────────────────────────────────────────────────────────────────────────────────────

export function relTime(_time: number): string { return unbuilt('relTime') }
export function listTime(_time: number): string { return unbuilt('listTime') }
export function dateSepLabel(_time: number, _nowMs?: number): string { return unbuilt('dateSepLabel') }
export function dayKey(_time: number): number { return unbuilt('dayKey') }
export function fmtDur(_seconds: number): string { return unbuilt('fmtDur') }

