/** Hands the microphone's samples over at the codec's rate, and what is left of them when asked. */
import { OPUS_RATE } from '../../base/opus.ts'
import { resampler } from './rate.ts'

const RUN = 1024

registerProcessor('voice-tap', class extends AudioWorkletProcessor {
  private run = new Float32Array(RUN)
  private filled = 0
  private readonly follow = resampler(sampleRate, OPUS_RATE)

  constructor() {
    super()
    this.port.onmessage = () => {
      this.hand()
      this.port.postMessage(null)
    }
  }

  process([input]: Float32Array[][]): boolean {
    if (!input?.[0]) return true
    const samples = this.follow(input[0])
    if (this.filled + samples.length > RUN) this.hand()
    this.run.set(samples, this.filled)
    this.filled += samples.length
    return true
  }

  private hand(): void {
    const heard = this.run.slice(0, this.filled)
    this.filled = 0
    if (heard.length) this.port.postMessage(heard, [heard.buffer])
  }
})
