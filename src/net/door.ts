/** The typed door while the rooms behind it are being built: every name below moves to its own file, unchanged. */
import type {
  BundleVerdict, ChannelKind, ChannelLabel, ChannelOptions, GroupOrder, NetTransport, RelayAddress, RelayChannel,
  RelayEntry, RelaySocket, RelaySpec,
} from './types.ts'

const unbuilt = (name: string): never => {
  throw new Error(name + ': not built yet')
}

// The pool and its channels.
/** The pool in configured order. Replaced as a whole by `bringUpAll` and by nobody else. */
export const relays: RelayEntry[] = []
/** Reconciles the pool with a server list text and dials; settles when every dial has. Boot does not await it. */
export async function bringUpAll(_specText: string, _options?: { onDial?: () => void }): Promise<void> { unbuilt('bringUpAll') }
export function makeChannel(_label: ChannelLabel, _relay: RelayAddress, _options?: ChannelOptions): RelayChannel { return unbuilt('makeChannel') }
export function openRelaySocket(_relay: RelayAddress, _options?: { ident?: 'eph' }): RelaySocket { return unbuilt('openRelaySocket') }
export function anyReady(_kind: ChannelKind): boolean { return unbuilt('anyReady') }
export function relayUp(_relay: RelayEntry | undefined): boolean { return unbuilt('relayUp') }
export function orderedRelays(): RelayEntry[] { return unbuilt('orderedRelays') }
/** Repaints the pool's status and converges the transport policy and the connection cap. Safe at any rate. */
export function updateStatus(): void { unbuilt('updateStatus') }

// Deposits. All of them settle true or false and never reject; the caller keeps its bytes and tries again on false.
export async function depositAll(_kind: ChannelKind, _request: Uint8Array, _only?: RelayEntry, _pri?: boolean, _pk?: string): Promise<boolean> { return unbuilt('depositAll') }
export async function depositBulk(_kind: ChannelKind, _request: Uint8Array): Promise<boolean> { return unbuilt('depositBulk') }
export async function depositResilient(_kind: ChannelKind, _request: Uint8Array, _onWait?: () => void, _stop?: () => boolean): Promise<boolean> { return unbuilt('depositResilient') }
/** Why a relay refused these very bytes: by identity of the array, a copy loses it. */
export function depRefusal(_request: Uint8Array): string | undefined { return unbuilt('depRefusal') }
export function forgetRefusal(_request: Uint8Array): void { unbuilt('forgetRefusal') }
export async function slotLoop(): Promise<void> { unbuilt('slotLoop') }
export async function vaultGate(): Promise<boolean> { return unbuilt('vaultGate') }
export function callHot(_peer: string): boolean { return unbuilt('callHot') }
export function callPeer(_peer: string): boolean { return unbuilt('callPeer') }
export function egressPromote(_peer: string): void { unbuilt('egressPromote') }
/** Call frames waiting for or holding a peer's send lock, by peer; counted by the calls. */
export const _clWait = new Map<string, number>()

// Upkeep at the relays.
export function onChannelUp(_channel: RelayChannel): void { unbuilt('onChannelUp') }
export async function registerId(_relay: RelayEntry): Promise<void> { unbuilt('registerId') }
export async function registerAnon(_relay: RelayEntry): Promise<void> { unbuilt('registerAnon') }
export async function accountDurable(_tag: string): Promise<Uint8Array | null> { return unbuilt('accountDurable') }
export function isDurable(_account: Uint8Array): boolean { return unbuilt('isDurable') }
/** The vault loader calls it with the account it loaded; `accountDurable` after a verified save. */
export function markDurable(_account: Uint8Array): void { unbuilt('markDurable') }
export async function maybeTopUp(_relay: RelayEntry): Promise<void> { unbuilt('maybeTopUp') }
export async function maybeRotateSpk(): Promise<void> { unbuilt('maybeRotateSpk') }
export async function bundleSelfCheck(_relay: RelayEntry, _probe?: boolean): Promise<BundleVerdict | null> { return unbuilt('bundleSelfCheck') }
export function scheduleBundleCheck(): void { unbuilt('scheduleBundleCheck') }
export function bundleHeal(): void { unbuilt('bundleHeal') }
export function bundleHealthLabel(): string { return unbuilt('bundleHealthLabel') }
/** The verified bundle of a peer for first contact; `reached`: some relay answered at all. */
export async function fetchBundleAny(_sign: Uint8Array): Promise<{ bundle: Uint8Array | null; reached: boolean }> { return unbuilt('fetchBundleAny') }
/** Key of the relay that served this very bundle. */
export function bundleRelay(_bundle: Uint8Array): string | undefined { return unbuilt('bundleRelay') }
export async function registerQueues(_relay: RelayEntry, _labels?: number[]): Promise<void> { unbuilt('registerQueues') }
export function qregArmOne(_relay: RelayEntry, _label: number): void { unbuilt('qregArmOne') }
export async function pollQueues(): Promise<void> { unbuilt('pollQueues') }
export function ownedLabels(): number[] { return unbuilt('ownedLabels') }
export function powLabels(): number[] { return unbuilt('powLabels') }
export async function nupPollVersion(_relay: RelayEntry): Promise<void> { unbuilt('nupPollVersion') }
export function verSettled(_relay: RelayEntry): boolean { return unbuilt('verSettled') }
export function classRelay(_relay: RelayEntry): boolean { return unbuilt('classRelay') }

// Pacing of every network loop.
export function loopMult(): number { return unbuilt('loopMult') }
export function loopSleep(_base: number, _mult: number): Promise<void> { return unbuilt('loopSleep') }
export function loopWake(): void { unbuilt('loopWake') }

// Transport and parking.
export function netTransport(): NetTransport { return unbuilt('netTransport') }
export function transportMode(): GroupOrder { return unbuilt('transportMode') }
export function isYggGroupRelay(_relay: RelayAddress): boolean { return unbuilt('isYggGroupRelay') }
export function isParked(_relay: RelayEntry): boolean { return unbuilt('isParked') }
export function capParked(_relay: RelayEntry): boolean { return unbuilt('capParked') }
export function applyTransportPolicy(): void { unbuilt('applyTransportPolicy') }
export function startRelayProbe(): void { unbuilt('startRelayProbe') }
export function maybeFailover(): void { unbuilt('maybeFailover') }
export async function maybeDirFallback(): Promise<void> { unbuilt('maybeDirFallback') }
export function seedCachedFallback(): void { unbuilt('seedCachedFallback') }

// The server list.
export function parseSpec(_line: string): RelaySpec | null { return unbuilt('parseSpec') }
export function parseServers(_text: string, _quiet?: boolean): RelaySpec[] { return unbuilt('parseServers') }
export function currentServersText(): string { return unbuilt('currentServersText') }
export function defaultServersText(): string { return unbuilt('defaultServersText') }
export function effectiveServerKey(): string { return unbuilt('effectiveServerKey') }
