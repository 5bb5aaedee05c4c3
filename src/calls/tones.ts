/** What a call sounds like before and between the words. One tone at a time, on the sounds' own context. */
import { ensureAudio, tone, vibrateCall } from '../kit/index.ts'
import type { CallPorts } from './ports.ts'

type Blip = readonly [frequency: number, start: number, length: number, peak: number]
const TONES: Record<'in' | 'out' | 'lost', { blips: readonly Blip[]; everyMs: number }> = {
  in: { blips: [[523, 0, 0.32, 0.16], [659, 0.34, 0.34, 0.16]], everyMs: 1600 },
  out: { blips: [[440, 0, 0.9, 0.09]], everyMs: 3000 },
  /** Far softer than a ring: it lies under the voices. */
  lost: { blips: [[392, 0, 0.12, 0.05], [311, 0.16, 0.16, 0.05]], everyMs: 2600 },
}
let repeating: ReturnType<typeof setInterval> | undefined

export const ring: CallPorts['ring'] = (kind) => {
  clearInterval(repeating)
  repeating = undefined
  if (!kind) return
  const { blips, everyMs } = TONES[kind]
  const once = (): void => {
    if (kind === 'in') vibrateCall()
    try {
      const { currentTime } = ensureAudio()
      for (const [frequency, start, length, peak] of blips) tone(frequency, currentTime + start, length, peak)
    } catch {
      // No audio output here.
    }
  }
  once()
  repeating = setInterval(once, everyMs)
}
