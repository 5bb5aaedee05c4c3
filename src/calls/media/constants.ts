/** The sizes, rhythm and limits of a call's sound: what the two sides and the audio threads agree on. */

/** The media profile named in offers and acceptances. */
export const CALL_PROFILE = 2

export const MEDIA_SR = 48_000
const MEDIA_BITRATE = 16_000
export const MEDIA_FRAME_US = 40_000
const MEDIA_BITRATES: readonly number[] = [12_000, 16_000, 20_000]
const MEDIA_FRAMES_US: readonly number[] = [20_000, 40_000, 60_000]
/** What the encoder is fed with; it cuts its own frames from it. */
export const MEDIA_CAPTURE_US = 20_000
/** Relays are reached over a stream: nothing is lost on it, a bad line stalls instead. */
const MEDIA_FEC = false
export const MEDIA_FEC_LOSS_PCT = 20

/** Above the exact size of a packet; and the factor for an encoder whose packets are not of one size. */
const MEDIA_SLOT_MARGIN = 4
const MEDIA_SLOT_WIDE = 2.5
/** So many first packets tell which of the two an encoder is. */
export const CBR_PROBE = 25

/** In front of each payload, sealed with it: type, levels, length. */
export const MEDIA_HDR = 3
/** The length has one byte, and header and slot together fit into it. */
export const MEDIA_SLOT_MAX = 255 - MEDIA_HDR
export const MEDIA_TAG = 16

export const FRAME_TYPE_MEDIA = 0
/** A slot without sound: concealed at once, and on the wire like any other. */
export const FRAME_TYPE_COMFORT = 1
export const FRAME_TYPE_CTRL = 2
/** The only control frame: hanging up, unseen by the relay. */
export const CALL_CTRL_BYE = 1

/** How much sound waits before the first is played, and how much before a gap is given up. */
export const JITTER_TARGET_MS = 100
export const JITTER_MAX_MS = 240
export const JITTER_ADAPT_MAX_MS = 200
export const PLAY_CAP_MS = 240

/** Fewer bits on a bad line. Off: what runs dry here is a stalled stream, which fewer bits do not cure. */
const MEDIA_STEP = false
export const STEP_MIN_BITRATE = 12_000
export const STEP_MAX_FRAME_US = 60_000
export const STEP_MIN_MS = 10_000
export const STEP_WARMUP_MS = 5000
export const STEP_UNDERRUNS = 3
export const STEP_MAX_LEVEL = 2
export const STEP_UP_MS = 60_000

/** Bytes of a packet at this constant rate. */
export const mediaTarget = (bitrate: number, frameUs: number): number => Math.ceil((bitrate * frameUs) / 8_000_000)
export const mediaSlot = (bitrate: number, frameUs: number): number => mediaTarget(bitrate, frameUs) + MEDIA_SLOT_MARGIN
export const mediaSlotWide = (bitrate: number, frameUs: number): number =>
  Math.min(MEDIA_SLOT_MAX, Math.ceil(mediaTarget(bitrate, frameUs) * MEDIA_SLOT_WIDE) + MEDIA_SLOT_MARGIN)
/** What a relay sees of one frame. */
export const wireLen = (slot: number): number => 1 + MEDIA_HDR + slot + MEDIA_TAG
export const MEDIA_SLOT = mediaSlot(MEDIA_BITRATE, MEDIA_FRAME_US)

export interface MediaProfile {
  br: number
  fd: number
  fec: boolean
  step: boolean
}

/** Whatever was asked for, a profile that both sides can play. */
export function mediaProfile(wanted: { br?: unknown; fd?: unknown; fec?: unknown; step?: unknown } = {}): MediaProfile {
  const oneOf = (value: unknown, allowed: readonly number[], usual: number) => (allowed.includes(value as number) ? value as number : usual)
  return {
    br: oneOf(wanted.br, MEDIA_BITRATES, MEDIA_BITRATE),
    fd: oneOf(wanted.fd, MEDIA_FRAMES_US, MEDIA_FRAME_US),
    fec: wanted.fec === undefined ? MEDIA_FEC : wanted.fec === true,
    step: wanted.step === undefined ? MEDIA_STEP : wanted.step === true,
  }
}
