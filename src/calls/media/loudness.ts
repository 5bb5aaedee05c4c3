/** How loud the sound of one direction is, for the diagnosis: whether a silent call hears nothing, or plays nothing. */
import { zcHz } from './blocks.ts'

export class Loudness {
  samples = 0
  rms = 0
  highest = 0
  pitch = 0

  take(block: Float32Array): void {
    let sum = 0
    for (const sample of block) sum += sample * sample
    this.rms = Math.sqrt(sum / (block.length || 1))
    this.highest = Math.max(this.highest, this.rms)
    this.samples += block.length
    this.pitch = zcHz(block)
  }
}
