/**
 * From opened frames to samples for the thread that plays them. A codec of our own goes on where a frame is missing, so that a gap
 * is hardly heard; until it is there, and where it doesn't load, the browser's plays, with a soft noise in the gaps.
 */
import { messageOf } from '../../base/errors.ts'
import type { Decoder } from '../../base/opus.ts'
import { FRAME_TYPE_COMFORT, FRAME_TYPE_MEDIA, MEDIA_SR, PLAY_CAP_MS } from './constants.ts'
import { JitterBuffer } from './jitter.ts'
import { Loudness } from './loudness.ts'
import type { RingMessage, RingReport } from './ring.ts'
import { opusPacketMs } from './slot.ts'
import { StepDown } from './step.ts'

const DROPS_KEPT = 16

const samplesOf = (ms: number): number => Math.round((ms * MEDIA_SR) / 1000)

export class Hearing {
  peerLevel = 0
  under = 0
  /** Samples that were left out by the end of each report. */
  private drops: number[] = []
  private readonly out = new Loudness()
  private readonly play: MessagePort
  private readonly steps = new StepDown()
  private readonly jitter: JitterBuffer
  private platform: AudioDecoder | undefined
  private opus: Decoder | undefined
  private timestamp = 0
  private tuned = ''

  constructor(play: MessagePort) {
    this.play = play
    play.onmessage = ({ data }: MessageEvent<RingReport>) => {
      if (!('under' in data)) {
        this.drops = [...this.drops, data.drop].slice(-DROPS_KEPT)
        return
      }
      this.under = data.under
      this.steps.underrun(performance.now(), data.ms, this.jitter.frameMs)
    }
    this.jitter = new JitterBuffer((packet) => this.decode(packet), (_seq, ms) => {
      this.post({ comfort: samplesOf(ms) })
      this.timestamp += ms * 1000
    }, { adaptive: true })
  }

  /** From now on nothing is lost without a trace. */
  conceals(opus: Decoder): void {
    this.opus = opus
    this.jitter.onPlc = (ms) => this.speak(() => opus.conceal(samplesOf(ms)))
    this.jitter.onHoleFec = (_seq, next, ms) => this.speak(() => opus.conceal(samplesOf(ms), next))
  }

  private speak(make: () => Int16Array): void {
    try {
      const samples = Float32Array.from(make(), (sample) => sample / 32768)
      this.out.take(samples)
      this.post(samples, [samples.buffer])
    } catch {
      // One packet that says nothing sound: the ring covers the gap.
    }
  }

  private byBrowser(): AudioDecoder {
    const decoder = new AudioDecoder({
      output: (data) => {
        const samples = new Float32Array(data.numberOfFrames)
        data.copyTo(samples, { planeIndex: 0, format: 'f32-planar' })
        data.close()
        this.out.take(samples)
        this.post(samples, [samples.buffer])
      },
      error: (error) => console.warn('[call] decoder:', messageOf(error)),
    })
    decoder.configure({ codec: 'opus', sampleRate: MEDIA_SR, numberOfChannels: 1 })
    return decoder
  }

  private post(message: RingMessage, moved: Transferable[] = []): void {
    this.play.postMessage(message, moved)
  }

  private decode(packet: Uint8Array): void {
    this.steps.start(performance.now())
    this.tune()
    const { opus } = this
    if (opus) return this.speak(() => opus.decode(packet))
    this.platform ??= this.byBrowser()
    if (this.platform.state !== 'configured') return
    this.platform.decode(new EncodedAudioChunk({ type: 'key', timestamp: this.timestamp, data: packet as Uint8Array<ArrayBuffer> }))
    this.timestamp += (opusPacketMs(packet) || this.jitter.frameMs) * 1000
  }

  private tune(): void {
    const { target, frameMs } = this.jitter
    if (this.tuned === `${target}/${frameMs}`) return
    this.tuned = `${target}/${frameMs}`
    const frame = samplesOf(frameMs)
    this.post({ cfg: { target: target * frame, frame, cap: Math.max(samplesOf(PLAY_CAP_MS), (target + 1) * frame) + frame } })
  }

  take(type: number, payload: Uint8Array, seq: number, ctl: number): void {
    this.peerLevel = ctl & 15
    if (type === FRAME_TYPE_MEDIA) this.jitter.push(seq, payload, performance.now(), opusPacketMs(payload))
    else if (type === FRAME_TYPE_COMFORT) this.jitter.push(seq, null, performance.now())
  }

  /** Every 20 ms: a gap is given up also when nothing comes. Gives the level that is asked of the other side. */
  tick(): number {
    this.jitter.flush()
    if (this.jitter.started) this.tune()
    return this.steps.tick(performance.now(), this.peerLevel)
  }

  figures() {
    const { holes, decoded, dropped, target, max, frameMs } = this.jitter
    const { rms: outRms, highest: outRmsMax, samples: outSamples, pitch: outHz } = this.out
    return {
      decoder: this.opus ? 'own' : this.platform?.state ?? 'none', holes, decoded, dropped, target, max, frameMs, under: this.under, drops: this.drops.at(-1) ?? 0,
      dropLog: this.drops, rxWant: this.steps.want, peerLevel: this.peerLevel, outRms, outRmsMax, outSamples, outHz,
    }
  }
}
