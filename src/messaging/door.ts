/** Signatures that others build against; each moves to the file of its idea as that is written. */
import type {
  BotButton, Contact, Hex, Message, OutboxItem, PeerKey, Presence, Quote,
} from '../state/types.ts'

function unbuilt(..._: unknown[]): never {
  throw new Error('not built yet')
}

// ── Texts ────────────────────────────────────────────────────────────────────────────────────────────────────────

/** The longest text one message may carry, in bytes of UTF-8. The composer refuses a longer one and keeps it. */
export const MAX_TEXT_BYTES = 32_768
export const textFits: (text: string) => boolean = unbuilt
/** One text to one contact. Never fails; what became of it stands in the chat. `rep` undefined takes the composer's armed reply, null takes none. */
export const sendTo: (
  key: PeerKey, text: string, viewTtl?: number, existingId?: string | null, rep?: Quote | null,
) => Promise<void> = unbuilt
/** Paints the bubble of a typed text at the press; its local id goes to `sendTo`. */
export const showPendingMe: (key: PeerKey, text: string, ttl: number, view: boolean, rep: Quote | null) => string | null = unbuilt
export const ttlWireFor: (key: PeerKey, viewTtl: number) => { ttlWire: number; addExp: number; useView: boolean } = unbuilt
export const retryText: (key: PeerKey, m: Message) => Promise<void> = unbuilt
/** The user deleted a waiting text: it must never go out. */
export const dropQueuedText: (key: PeerKey, m: Message) => Promise<void> = unbuilt
export const flushOutbox: () => Promise<void> = unbuilt
export const flushOutboxSoon: () => void = unbuilt
export const findMsgAny: (key: PeerKey, id: string) => Message | null = unbuilt
/** A file bubble still has frames that no relay holds. */
export const fileUndeposited: (key: PeerKey, id: string) => boolean = unbuilt

/** Timer codes of a chat: seconds by code. */
export const TTL_SECS: readonly number[] = [0, 30, 60, 3600, 86_400, 604_800]
export const VIEW_TTL_SECS: readonly number[] = [0, 10, 15, 30, 45, 60]
export const ttlShort: (code: number) => string = unbuilt
export const ttlLabel: (code: number) => string = unbuilt
export const secsForTtl: (code: number) => number = unbuilt
export const expiryFor: (code: number) => number = unbuilt
export const inboundTtlMs: (key: PeerKey, senderMs: number) => number = unbuilt

// ── Replies ──────────────────────────────────────────────────────────────────────────────────────────────────────

export interface ReplyTarget extends Quote {
  /** A contact key, or "g:" and a group id. */
  key: string
}
export const replyTarget: () => ReplyTarget | null = unbuilt
export const startReply: (m: Message, keyOverride?: string) => void = unbuilt
export const cancelReply: () => void = unbuilt
export const wrapReplyBytes: (inner: Uint8Array, rep: Quote | null) => Uint8Array = unbuilt
export const wrapReply: (inner: Uint8Array, key: string) => Uint8Array = unbuilt

// ── Read receipts and presence ───────────────────────────────────────────────────────────────────────────────────

export const readReceiptsOn: () => boolean = unbuilt
export const supportsRead: (c: Contact | undefined) => boolean = unbuilt
export const maybeSendRead: (key: PeerKey) => Promise<void> = unbuilt
export const scheduleRead: (key: PeerKey) => void = unbuilt
export const sendPresence: (key: PeerKey) => Promise<void> = unbuilt
export const broadcastPresence: (force?: boolean) => Promise<void> = unbuilt
export const presenceInfo: (c: Contact, k?: PeerKey) => { cls: Presence | 'recent' | ''; label: string } = unbuilt
/** The own status became Invisible: nothing more is acknowledged, no failure mark stays on screen. */
export const onInvisible: () => void = unbuilt
/** Any other change of the own status. */
export const onVisible: () => void = unbuilt

// ── Frames: for features that send over the pairwise session ─────────────────────────────────────────────────────

export interface FrameTags {
  /** Local id of the file bubble the frame belongs to. */
  fm?: string
  /** Hex of a control body that is sent again after a session replacement. */
  cf?: Hex
  /** A presence beacon. */
  pr?: boolean
  /** The frame should ring the peer's phone. */
  bell?: boolean
  /** Call signalling. */
  cl?: boolean
}
/** One peer's ratcheting work, one after the other. Not re-entrant. */
export const withSendLock: <T>(key: PeerKey, fn: () => T | Promise<T>) => Promise<T> = unbuilt
/** With the lock held: seals, saves ahead, queues and deposits. True: committed, whether or not a relay has it yet. */
export const sendFrame: (key: PeerKey, payload: Uint8Array, tags?: FrameTags) => Promise<boolean> = unbuilt
/**
 * Seals frames for many peers under one write-ahead. A peer whose lock is busy is skipped. `seal` runs with the
 * peer's lock held and calls the given function once for each frame; nothing is deposited before all are saved.
 */
export const sealBatch: (
  tag: string,
  peers: readonly PeerKey[],
  seal: (key: PeerKey, one: (payload: Uint8Array, tags?: FrameTags) => boolean) => void,
) => Promise<{ saved: boolean; busy: PeerKey[] }> = unbuilt
export const flushAllFrames: () => Promise<void> = unbuilt
export const wirePlain: (payload: Uint8Array) => Uint8Array = unbuilt
export const wireOut: (key: PeerKey, payload: Uint8Array) => Uint8Array = unbuilt
export const wireOutMsg: (key: PeerKey, payload: Uint8Array) => Uint8Array = unbuilt
export const wireOutCtl: (key: PeerKey, payload: Uint8Array) => Uint8Array = unbuilt
export const pad: (data: Uint8Array) => Uint8Array = unbuilt
export const unpad: (data: Uint8Array) => Uint8Array = unbuilt
export const encodeCallbackFrame: (msgRef16: Uint8Array, data: Uint8Array) => Uint8Array = unbuilt
export const newMid: () => Hex = unbuilt
export const isMid: (text: unknown) => text is Hex = unbuilt as never

export const sendClearChat: (key: PeerKey) => Promise<boolean> = unbuilt
export const sendMsgDelete: (key: PeerKey, ctr: number, h8hex: Hex, mine: boolean) => Promise<boolean> = unbuilt
export const sendPskSignal: (key: PeerKey, state: 0 | 1) => Promise<void> = unbuilt
/** Delete for both: the peer erases the contact and the chat. */
export const sendWipe: (key: PeerKey) => Promise<boolean> = unbuilt
export const msgDelKey: (m: Message) => string = unbuilt
export const msgDelHash: (m: Message) => Promise<Hex> = unbuilt

// ── The pre-shared-key layer ─────────────────────────────────────────────────────────────────────────────────────

export const pskFor: (key: PeerKey) => Uint8Array | null = unbuilt
export const pskWrapOn: (key: PeerKey) => boolean = unbuilt
export const pskTagCheck: (peer: PeerKey) => void = unbuilt
/** After the key was set or cleared: frames held under a key this device lacked are tried again. */
export const retryLocked: (peer: PeerKey) => Promise<void> = unbuilt
/** The key changed: forget its tag and that a mismatch was told. */
export const pskChanged: (peer: PeerKey) => void = unbuilt

// ── Sessions ─────────────────────────────────────────────────────────────────────────────────────────────────────

export interface FirstContact {
  r: { request: Uint8Array; eph: Uint8Array; free(): void }
  ch: 'anonCh'
  ep: number
  repair: boolean
}
export const sidOf: (key: PeerKey) => Hex | null = unbuilt
export const retireSession: (key: PeerKey) => void = unbuilt
export const resetCounters: (key: PeerKey) => void = unbuilt
export const firstContactBundle: (
  c: Contact, auto?: boolean,
) => Promise<{ bundle: Uint8Array | null; reached: boolean; embedded: boolean }> = unbuilt
export const initiateFirst: (
  key: PeerKey, c: Contact, bundle: Uint8Array, payload: Uint8Array, o?: { mid?: Hex; repair?: boolean },
) => FirstContact | null = unbuilt
export const commitInit: (
  key: PeerKey, c: Contact, first: FirstContact, bundle: Uint8Array,
  o: { repair?: boolean; user?: boolean; otk?: boolean; ep?: number; mid?: Hex },
) => boolean = unbuilt
export const pfDrop: (key: PeerKey, record: unknown) => boolean = unbuilt
export const fcBackoffClear: (key?: PeerKey) => void = unbuilt
/** Adds or hastens the control item that starts a session without a text. */
export const queueReinit: (key: PeerKey, o?: { at?: number; handshake?: boolean }) => OutboxItem = unbuilt
/** Everything kept for a peer, saved or not: a deleted contact leaves no trace. */
export const purgePeerState: (key: PeerKey) => void = unbuilt
export const fetchBundleFreshest: (
  sign: Uint8Array, minGen: number,
) => Promise<{ bundle: Uint8Array | null; reached: boolean }> = unbuilt

// ── Bots ─────────────────────────────────────────────────────────────────────────────────────────────────────────

export const isBot: (key: PeerKey) => boolean = unbuilt
export const botStarted: (c: Contact) => boolean = unbuilt
export const markAsBot: (key: PeerKey) => void = unbuilt
export const kickBotProbe: (key: PeerKey) => Promise<void> = unbuilt
export const onBotButtonTap: (peer: PeerKey, m: Message, button: BotButton) => Promise<void> = unbuilt

// ── Arrival: also for features that put a line into a 1:1 chat ───────────────────────────────────────────────────

export const incoming: (key: PeerKey, fromGroup?: boolean) => void = unbuilt
/** Runs once the running drain has handled its batch, at the latest after `capMs`; outside a drain at once. */
export const afterDrain: (fn: () => void, capMs: number) => void = unbuilt
export const markHot: (key: PeerKey) => void = unbuilt

// ── What boot starts and what the network calls ──────────────────────────────────────────────────────────────────

export const drainSpool: () => Promise<void> = unbuilt
export const spoolEnvelopes: (envelopes: readonly Uint8Array[], via?: number) => boolean = unbuilt
export const pollSessions: () => Promise<void> = unbuilt
export const pollStrangers: () => Promise<void> = unbuilt
export const pollIdentity: () => Promise<void> = unbuilt
/** Starts the session tick, the queue poll, the heal loop and the presence sweep; gives their end. */
export const startMessaging: () => () => void = unbuilt
/** The page came to the front or went to the back. */
export const onVisibility: (visible: boolean) => void = unbuilt
/** A fetch, a drain, an outbox pass or a send is in flight: the writer role may not pass on now. */
export const messagingBusy: () => boolean = unbuilt
export const setBgCalls: (choice: 'fast' | 'private') => void = unbuilt
export const M2_COVER = false
export const m2CoverPq: () => [gen: number, hasPq: boolean, learnedMs: number] = unbuilt
