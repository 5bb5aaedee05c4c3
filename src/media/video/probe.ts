import type { MediaInfo } from '../strip/plan.ts'

/** What a video shows before it plays. Zero and null where nobody could tell. */
export interface ProbeResult {
  /** As it is displayed, with its rotation applied. */
  w: number
  h: number
  /** Seconds. */
  dur: number
  th: string | null
  /** A sharp frame, for this device only. */
  jpeg: Uint8Array | null
}

export const noProbe = (): ProbeResult => ({ w: 0, h: 0, dur: 0, th: null, jpeg: null })

/** What the player didn't say, by the word of the container. */
export function withContainer(result: ProbeResult, info: MediaInfo): ProbeResult {
  const isTurned = info.rot === 90 || info.rot === 270
  if (!(result.w && result.h) && info.w > 0 && info.h > 0) {
    Object.assign(result, isTurned ? { w: info.h, h: info.w } : { w: info.w, h: info.h })
  }
  if (!result.dur && Number.isFinite(info.dur) && info.dur > 0) result.dur = info.dur
  return result
}
