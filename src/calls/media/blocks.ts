/** Cuts the microphone's samples, whatever their rate and run lengths, into blocks for the encoder. */
import { MEDIA_CAPTURE_US, MEDIA_SR } from './constants.ts'

export const BLOCK_SAMPLES = (MEDIA_SR * MEDIA_CAPTURE_US) / 1_000_000

function resampleLinear(input: Float32Array, outLen: number): Float32Array {
  if (input.length === outLen) return input
  const out = new Float32Array(outLen)
  const ratio = (input.length - 1) / Math.max(1, outLen - 1)
  for (let i = 0; i < outLen; i++) {
    const place = i * ratio
    const before = Math.floor(place)
    const here = input[before]!
    out[i] = here + ((input[before + 1] ?? here) - here) * (place - before)
  }
  return out
}

/** How often the sound crosses zero, as a pitch: tells a melody from noise. */
export function zcHz(samples: Float32Array): number {
  let changes = 0
  for (let i = 1; i < samples.length; i++) if (samples[i]! >= 0 !== samples[i - 1]! >= 0) changes++
  return samples.length < 2 ? 0 : Math.round((changes * MEDIA_SR) / (2 * samples.length))
}

/** Takes runs of any length, and gives whole blocks at the encoder's rate. */
export function blocker(rate: number, give: (block: Float32Array) => void): (samples: Float32Array) => void {
  const length = Math.max(1, Math.round((rate * MEDIA_CAPTURE_US) / 1_000_000))
  let block = new Float32Array(length)
  let filled = 0
  return (samples) => {
    for (let at = 0; at < samples.length;) {
      const part = samples.subarray(at, at + length - filled)
      block.set(part, filled)
      at += part.length
      filled += part.length
      if (filled < length) return
      give(rate === MEDIA_SR ? block : resampleLinear(block, BLOCK_SAMPLES))
      block = new Float32Array(length)
      filled = 0
    }
  }
}
