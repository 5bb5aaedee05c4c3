/** Fewer bits for a line that runs dry: the listener asks, the speaker follows, both slowly. */
import {
  STEP_MAX_FRAME_US, STEP_MAX_LEVEL, STEP_MIN_BITRATE, STEP_MIN_MS, STEP_UNDERRUNS, STEP_UP_MS, STEP_WARMUP_MS,
} from './constants.ts'

export interface Level {
  br: number
  fd: number
}

export function txLadder(br: number, fd: number): Level[] {
  const levels = [{ br, fd }]
  if (br > STEP_MIN_BITRATE) levels.push({ br: STEP_MIN_BITRATE, fd })
  if (fd < STEP_MAX_FRAME_US) levels.push({ br: Math.min(br, STEP_MIN_BITRATE), fd: STEP_MAX_FRAME_US })
  return levels
}

/** The level to send at, one step at a time. */
export function txNextLevel(level: number, ladderLen: number, want: number, sinceMs: number): number {
  if (sinceMs < STEP_MIN_MS) return level
  if (want > level && level + 1 < ladderLen) return level + 1
  return want < level ? level - 1 : level
}

/** The listener's half: counts when the sound ran dry. */
export class StepDown {
  want = 0
  under: number[] = []
  t0 = -1
  at = -Infinity
  last = 0

  /** At every packet; the first one counts. */
  start(t: number): void {
    if (this.t0 >= 0) return
    this.t0 = this.last = t
  }

  underrun(t: number, ms: number, frameMs: number): void {
    if (this.t0 < 0 || t - this.t0 < STEP_WARMUP_MS || ms < frameMs) return
    this.under.push(t)
    this.last = t
  }

  tick(t: number, peerLevel: number): number {
    this.under = this.under.filter((at) => t - at <= STEP_MIN_MS)
    if (t - this.at < STEP_MIN_MS) return this.want
    if (this.want < STEP_MAX_LEVEL && peerLevel >= this.want && this.under.length >= STEP_UNDERRUNS) {
      this.want++
      this.under = []
      this.at = t
    } else if (this.want > 0 && t - Math.max(this.last, this.at) >= STEP_UP_MS) {
      this.want = Math.max(0, Math.min(this.want, peerLevel) - 1)
      this.at = t
    }
    return this.want
  }
}
