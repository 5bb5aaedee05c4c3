/** Hands the microphone's samples over, and what is left of them when asked. */
const RUN = 1024

registerProcessor('voice-tap', class extends AudioWorkletProcessor {
  private run = new Float32Array(RUN)
  private filled = 0

  constructor() {
    super()
    this.port.onmessage = () => {
      this.hand()
      this.port.postMessage(null)
    }
  }

  process([input]: Float32Array[][]): boolean {
    const samples = input?.[0]
    if (!samples) return true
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
