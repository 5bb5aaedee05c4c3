import { PlayoutRing, type RingMessage } from './ring.ts'

registerProcessor('call-playout', class extends AudioWorkletProcessor {
  private readonly ring = new PlayoutRing(sampleRate, (report) => this.port.postMessage(report))

  constructor() {
    super()
    this.port.onmessage = ({ data }: MessageEvent<RingMessage>) => this.ring.message(data)
  }

  process(_inputs: Float32Array[][], [output]: Float32Array[][]): boolean {
    if (output?.[0]) this.ring.render(output[0], currentFrame)
    return true
  }
})
