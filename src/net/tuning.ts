/**
 * The values that shape how mail is fetched, spooled and held back. They stand together because they bound each other:
 * windows divide the slots of a request, requests fill their size class, classes bound what a reply can carry.
 */
import { device } from '../base/device.ts'
import { DAY_MS } from '../base/time.ts'
import { FETCH_SLOTS } from '../wire/index.ts'
import { nupPollVersion } from './version.ts'
import type { RelayEntry } from './types.ts'

// ── Spool and hold-back ──────────────────────────────────────────────────────────────────────────────────────────

/** Envelopes the spool holds; a full one stops fetching. */
export const SPOOL_MAX = 512
/** Drains that may try an entry and not consume it, before it is dropped. */
export const SPOOL_CAP = 120
/** How long a missing counter holds back the frames above it… */
export const HOLD_MS = 8000
/** …up to this far above the receive cursor… */
export const HOLD_SPAN = 64
/** …and only while the spool holds no more hex characters than this. */
export const HOLD_HEX = 512 * 1024

/** Envelopes taken from one reply of the older form. */
export const FETCH_LIST_CAP = 128

// ── Reply classes ────────────────────────────────────────────────────────────────────────────────────────────────

// Pad values of fetch requests; toward a relay with reply classes they travel with PAD_HOLD.
/** Replies of 2048 bytes: an ordinary session poll. */
export const SESSION_POLL_PAD = 2043
/** Of 16,384 bytes, at most four first contacts: a queue poll. */
export const COVER_PAD = 16_379
/** Of the 64 KB class: relays without classes, and now and then a big queue poll. */
export const COVER_PAD_TOP = 16_384
/** Of the 64 KB class: incoming transfers of the older file frames. */
export const LANE_PAD = 16_384

// ── Geometry of the session poll ─────────────────────────────────────────────────────────────────────────────────

/** Proofs in one fetch request. */
export const POLL_SLOTS = FETCH_SLOTS
/** Most fetch requests to one relay in one tick. */
export const FANOUT_MAX = 4
/** Window widths of a hot and of any other contact; the first pair that fits the tick is used for everybody. */
export const W_LEVELS: readonly (readonly [hot: number, other: number])[] = [
  [18, 18], [18, 6], [6, 6], [6, 3], [3, 3], [6, 2], [2, 2],
]
/** A frame sent or received keeps a contact's window wide for this long. */
export const HOT_MS = 600_000
export const PIECE_MISS_MAX = 12
export const PIECE_STALE_MS = 600_000
export const PIECE_ASM_MAX = 64
export const LANE_IDLE_MS = 60_000
/** Every third tick carries the windows of strangers in one of its requests. */
export const STRANGER_EVERY = 3
export const FAR_BOOST = 8
/** Fetch requests to one relay in one second; the relay allows 60. */
export const POLL_RPS = 40
/** Ticks without progress before a window looks far ahead, and how far it looks at most. */
export const STUCK_MIN = 3
export const DETECT_MAX = 4096
/** A gap counts as expired only after this long: relays keep mail for a year. */
export const MSG_TTL_MS = 365 * DAY_MS

/** Fetch requests to each relay in each tick, by the number of accepted contacts with a session, unless a script fixes it. */
export function pollTier(contacts: number): number {
  return pinned.tier || (contacts <= 2 ? 2 : FANOUT_MAX)
}
export const pinned = { tier: 0 }

/** The near part of a stuck contact's window; the rest looks far ahead. */
export function nearOf(width: number): number {
  return Math.max(1, Math.round((width * 10) / POLL_SLOTS))
}

// ── The version comes first ──────────────────────────────────────────────────────────────────────────────────────

/** The relay keeps its replies in classes, and said so on this very socket. */
export function classRelay(relay: RelayEntry): boolean {
  return !!relay.relVer?.cap_class && relay.relVerGen === relay.anonCh.gen
}

/**
 * The version exchange on the current socket is over. Until then the relay gets no poll, so that its reply classes never
 * change in the life of a socket; a first question starts the exchange.
 */
export function verSettled(relay: RelayEntry): boolean {
  const { anonCh } = relay
  if (relay.verTriedGen === anonCh.gen) return true
  if (anonCh.ready() && relay._verKick !== anonCh.gen) void nupPollVersion(relay)
  return false
}

// ── Settings of this device ──────────────────────────────────────────────────────────────────────────────────────

/** Otherwise an offer is dropped without a trace, unless it meets a call of one's own. */
export function callsAllowed(): boolean {
  return device.isOn('zelna_calls')
}
export function autoLoadMedia(): boolean {
  return device.isOn('zelna_autoload_media')
}
/** The person did not choose safe file transfers. */
export function fileFast(): boolean {
  return device.isOn('zelna_file_fast')
}
