/** The records the client holds in memory. Times are ms on this device's clock; keys of peers are 64 lower-case hex digits. */

export type PeerKey = string
export type Hex = string

export interface Quote {
  /** The quoted message's shared id (older peers: its local one). */
  id: string
  name: string
  text: string
}

export interface FileRef {
  /** Local store id, absent until the bytes lie on this device. */
  id?: string
  name?: string
  mime?: string
  size?: number
  w?: number
  h?: number
  chunks?: number
  voice?: boolean
  vnote?: boolean
  dur?: number
  wave?: number[]
  vid?: boolean
  th?: string
  fid?: string
  f2?: unknown
  [key: string]: unknown
}

export interface MediaRef {
  kind?: string
  mime?: string
  name?: string
  size?: number
  blobId?: string
  chunked?: boolean
  blobFail?: number
  _fetching?: boolean
  [key: string]: unknown
}

export interface BotButton {
  text: string
  data: string
}

/** One line of a conversation. Flags are absent when false. */
export interface Message {
  who: 'me' | 'them' | 'sys' | 'call'
  text?: string
  ts: number
  /** Local id, never sent: bubbles, menus and retries find the record by it. */
  id: string
  expiry?: number
  psk?: boolean
  /** Shared id, the same for every resend: receivers drop duplicates by it. */
  mid?: string
  pending?: boolean
  failed?: boolean
  noRetry?: boolean
  /** Counter of the frame that carried an own message: 0 rode the first contact, n + 1 for ratchet counter n. */
  sctr?: number
  /** Under these it left before, on sessions since replaced: the peer may have it from any of them. */
  was?: number[]
  /** 1 reached a relay, 2 delivered. */
  st?: 1 | 2
  sat?: number
  read?: boolean
  r2?: { n: number; at: number }
  /** The session and counter for which a reported loss already sent this text again. */
  rsd?: string
  pskMis?: 1
  ttlMs?: number
  ttlView?: boolean
  reply?: Quote
  cmid?: string
  buttons?: BotButton[][]
  edited?: boolean
  rctr?: number
  rctrs?: number[]
  /** Shown while earlier frames of this session were missing. */
  early?: Hex
  locked?: boolean
  fwd?: { feedId: string; name?: string; card?: string; sub?: unknown; signPub?: string; mine?: boolean }
  media?: MediaRef[]
  panic?: boolean
  panicMsg?: string
  file?: FileRef
  loc?: Record<string, unknown>
  prog?: number
  f2w?: unknown
  f2g?: unknown
  f2a?: unknown
  f2p?: unknown
  f2bad?: unknown
  f2na?: unknown
  gFail?: string[]
  from?: string
  name?: string
  lamport?: number
  ctr?: number
  gttl?: number
  dir?: 'in' | 'out'
  outcome?: 'answered' | 'missed' | 'noAnswer' | 'declined' | 'busy' | 'failed' | 'canceled'
  dur?: number
  archSeq?: number
  // Work in progress on this device: removed whenever records are saved.
  _dl?: unknown
  _fetching?: boolean
  dlProg?: number
  dlFail?: unknown
  dlGone?: boolean
  _show?: boolean
  _autoTried?: boolean
}

export type Presence = 'online' | 'away' | 'dnd'
export type SelfStatus = Presence | 'invisible'

/** A peer's delivery queue: where first contacts go. */
export interface QueueRef {
  id: Hex
  token: Hex
  pow: boolean
}

/** The initiate behind the current session: `r` "i" is ours and carried until confirmed, "r" the peer's, adopted here. */
export interface InitiateRecord {
  r: 'i' | 'r'
  ok?: boolean
  ib?: Hex
  g?: number
  t0: number
  n?: number
  at?: number
  biAt?: number
  nb?: number
  ep?: number
  fresh?: 1
  mid?: string
  ot?: 1
  rk?: Hex
  sq?: number
  dg?: number
  uw?: number
  lc?: number
  nf?: number
}

export interface RekeyClaim {
  k?: 0 | 1 | null
  v: Hex
  fresh?: 1
  why?: string
}

/** A frame under a pre-shared key this device lacks: `d` its padded inner payload, `r` its shifted counter. */
export interface LockedFrame {
  d: Hex
  r: number
  /** Its message id, when it had one. */
  m?: Hex
  t: number
  /** The peer's requests to delete a text of this counter, one after the other, which came while it was closed. */
  x?: Hex
}

/** What decrypted from a peer on the current session; acknowledgements are made of it. */
export interface ReceiveState {
  /** Every raw counter below is settled. */
  n: number
  /** Decrypted counters above `n`, ascending. */
  hi: number[]
  /** Start and length of the latest skipped range, and how many were skipped in all. */
  sk: [number, number] | null
  sc?: number
  /** The peer's initial opened here. */
  ini: 0 | 1
}

/** Keeps a text beside its sealed frame: its bubble settles by it, and a lost session sends it again. */
export interface ResendRecord {
  text: string
  ttl: number
  view: boolean
  rep: Quote | null
  /** Local id of the bubble. */
  id: string | null
  /** Time of the outbox item; absent on a live send. */
  ts?: number
  /** The counter the frame was sealed at. */
  n: number
  /** Wrapped by the pre-shared-key layer. */
  w: boolean
  mid: Hex
  rq?: 1
  /** The bubble was deleted while the frame may already lie on a relay: it is retracted once it landed. */
  del?: 1
}

/** A frame sealed once and not yet on a relay quorum. `req` its bytes, or `k2` the kit from which they are made. */
export interface OutFrame {
  req?: Hex
  k2?: Hex
  rs?: ResendRecord
  /** Queued behind others: its bytes never left this device. */
  nx?: 1
  /** Local id of the file bubble it belongs to. */
  fm?: string
  /** A presence beacon. */
  pr?: 1
  /** A control body that may be sent again, with the counter and time of its sealing. */
  cf?: Hex
  n?: number
  t?: number
  /** Call signalling. */
  cl?: 1
}

/** Self-heal fields of a contact, in the order they are persisted in. */
export const SH_KEYS = [
  'oe', 'sx', 'oEp', 'ackRet', 'rkAt', 'rkNext', 'rkPend', 'prB', 'lastIn', 'sync', 'pskT', 'peerPskT',
  'lockQ', 'lastPskAt', 'lsAt', 'twAt', 'dhHold', 'deadReqAt', 'ctlU', 'skS', 'rlAt', 'glAt', 'dgN', 'delQ',
] as const

export interface SelfHeal {
  oe?: Hex
  sx?: InitiateRecord
  oEp?: number
  ackRet?: Hex
  rkAt?: number[]
  rkNext?: RekeyClaim
  /** `silent`: only if nothing was heard of the peer until then. */
  rkPend?: { e: Hex; at: number; silent?: 1 }
  prB?: string
  lastIn?: number
  sync?: boolean
  pskT?: Hex
  peerPskT?: Hex
  lockQ?: LockedFrame[]
  lastPskAt?: number
  lsAt?: number
  twAt?: number
  dhHold?: 1
  deadReqAt?: number
  ctlU?: { p: Hex; n: number; s: Hex; t: number }[]
  skS?: { s: Hex; r: [number, number][]; t: number }
  rlAt?: number
  glAt?: number
  dgN?: 1
  /** Messages of the peer on this session that it deleted before they came. */
  delQ?: { r: number; h: Hex }[]
}

export interface Contact extends SelfHeal {
  /** Absent only on the Saved chat. */
  sign?: Uint8Array
  dh?: Uint8Array | null
  name: string
  lastSeen: number
  unread: number
  messages: Message[]
  saved?: boolean
  presence?: Presence | null
  caps?: number
  disappearTtl?: number
  psk?: string | null
  lastPsk?: string | null
  unknown?: boolean
  blocked?: boolean
  peerPsk?: boolean
  pskOk?: boolean
  pskStrong?: boolean
  verified?: boolean
  verifiedManual?: boolean
  fcAck?: boolean
  archSeq?: number
  peerPq?: Hex | null
  peerPqGen?: number
  peerPqAt?: number
  myRefreshAt?: number
  viaLabel?: number | null
  viaNick?: string | null
  introT?: number
  bot?: boolean
  botSessionGen?: number
  botEverIn?: boolean
  botConfirmed?: boolean
  q?: QueueRef | null
  cardBundle?: Hex | null
  card?: string | null
  groupOnly?: boolean
  /** When the chat was pinned; 0 is not pinned. */
  pinned?: number
  muted?: boolean
  avOk?: boolean
  avMute?: boolean
  avHide?: boolean
  avBlob?: string
  avTag?: Hex
  avMime?: string
  bellIn?: Hex
  bellOut?: Hex
  bellTx?: { s: string; on: 0 | 1; cap: 0 | 1; at: number }
  prIn?: number
  draft?: string
  open?: 1
  // Memory only.
  /** Marked unread by hand: counts like one unread message until the chat is opened. */
  unreadMark?: boolean
  /** Older messages paged in from the archive. */
  _older?: Message[] | null
  /** Every archived sequence number below it may still be paged in. */
  _archCursor?: number | null
  /** Raised by every clearing of the chat: what began before it comes to nothing. */
  _clr?: number
  // Derived from the key and the card, computed once.
  _addr?: string
  _color?: string
  _an?: string
  _anK?: string
  [memoryOnly: `_${string}`]: unknown
}

/** A text or control item that cannot go yet; per peer they leave in order. */
export interface OutboxItem {
  key: PeerKey
  ts: number
  text?: string
  /** Seconds of a view-started timer, or the chat's timer code. */
  ttl?: number
  view?: boolean
  rep?: Quote | null
  /** Shared id of the text. */
  mid?: string
  /** Local id of the text's bubble; control items carry a name of their own. */
  id?: string
  /** Put back after a session was replaced: never leaves by itself while Invisible. */
  rq?: 1
  made?: 1
  ctrl?: 'reinit' | 'ginit' | 'frame'
  /** Body of a re-queued control frame. */
  p?: Hex
  at?: number
  hs?: 1
  /** The person deleted the text: it must not leave, or be taken back if it just did. */
  del?: 1
}

/** A fetched envelope, saved before it is opened. `rk` and `rn` bind it to a session mailbox and its counter. */
export interface SpoolEntry {
  hex: Hex
  id: Hex
  tries: number
  rk?: PeerKey
  rn?: number
  st?: PeerKey
  via?: number
  sd?: Hex
  v2?: Hex
  /** What was in it, while the frame's owner still stores it: the session that opened it has moved on. */
  op?: OpenedFrame
}

export interface OpenedFrame {
  peer: PeerKey
  d: Hex
  /** Under the shared secret or plain, where that is known. */
  w?: boolean
  r: number
}

/**
 * An un-acknowledged first contact, re-sent byte for byte. Older vaults hold the bare request hex. `out`: some relay may have
 * it; `sent`: a quorum has.
 */
export type PendingFirst = Hex | { req: Hex; own: string; q?: Hex; out?: 1; sent?: boolean }

export interface GroupRecord {
  messages: Message[]
  [field: string]: unknown
}

export interface ChannelRecord {
  [field: string]: unknown
}

/** An own delivery queue handed to one person. `label` names it to the core. */
export interface InviteRecord {
  label: number
  name?: string
  [field: string]: unknown
}

export interface OwnAvatar {
  /** Record of the file store. */
  id: string
  tag: Hex
  mime: string
  at: number
  review?: unknown
}

/** A file arriving in frames. Its pieces lie in the file store; the record keeps this manifest. */
export interface IncomingTransfer {
  meta: Record<string, unknown> | null
  total: number | null
  chunks: Record<number, Uint8Array>
  ts: number
  sk: PeerKey
  psk: boolean
  rctr?: number
  ho?: number
  hn?: number
  /** After a reload: the pieces the record listed, not read back yet. */
  _pend?: number[]
  [memoryOnly: string]: unknown
}
