/** How loud the sound of one direction is, for the diagnosis: whether a silent call hears nothing, or plays nothing. */
import { zcHz } from './blocks.ts'

export class Loudness {
  private samples = 0
  private rms = 0
  private highest = 0
  private pitch = 0

  take(block: Float32Array): void {
    let sum = 0
    for (const sample of block) sum += sample * sample
    this.rms = Math.sqrt(sum / (block.length || 1))
    this.highest = Math.max(this.highest, this.rms)
    this.samples += block.length
    this.pitch = zcHz(block)
  }

  figures<Way extends 'in' | 'out'>(way: Way) {
    const figures = { [`${way}Rms`]: this.rms, [`${way}RmsMax`]: this.highest }
    return way === 'in' ? figures : { ...figures, outSamples: this.samples, outHz: this.pitch }
  }
}
