/** From the microphone's samples to packets of one size at one rhythm, in speech, in silence and while muted. */
import { messageOf } from '../../base/errors.ts'
import { BLOCK_SAMPLES, blocker } from './blocks.ts'
import { FRAME_TYPE_COMFORT, FRAME_TYPE_MEDIA, MEDIA_CAPTURE_US, MEDIA_FEC_LOSS_PCT, MEDIA_SR, mediaProfile, type MediaProfile } from './constants.ts'
import { Loudness } from './loudness.ts'
import { TxSlot } from './slot.ts'
import { txLadder, txNextLevel } from './step.ts'

export type SendFrame = (type: number, payload: Uint8Array, slot: number, ctl: number) => void

interface OpusSettings {
  frameDuration: number
  complexity?: number
  useinbandfec?: boolean
  usedtx?: boolean
  packetlossperc?: number
}
type Settings = AudioEncoderConfig & { opus?: OpusSettings }
const LAST = 2

/** From the exact wish down to what every encoder knows. */
function configAt(index: number, { br, fd, fec }: MediaProfile): Settings {
  const plain: Settings = { codec: 'opus', sampleRate: MEDIA_SR, numberOfChannels: 1, bitrate: br }
  if (index === LAST) return plain
  const opus: OpusSettings = { frameDuration: fd }
  if (index === 0) Object.assign(opus, { complexity: 5, useinbandfec: fec, usedtx: false, packetlossperc: fec ? MEDIA_FEC_LOSS_PCT : 0 })
  return { ...plain, bitrateMode: 'constant', opus }
}

export class Speaking {
  muted = false
  /** What this side asks of the other one, in the same byte as its own level. */
  rxWant = 0

  private readonly profile: MediaProfile
  private readonly send: SendFrame
  private readonly ladder: ReturnType<typeof txLadder>
  private index = 0
  private level = 0
  private steppedAt = -Infinity
  private gen = 0
  private timestamp = 0
  private slot!: TxSlot
  private encoder: AudioEncoder | undefined
  private over = false
  private readonly heard = new Loudness()
  private readonly counts = { framesIn: 0, encoded: 0, sent: 0, comfort: 0, droppedOversize: 0, droppedEmpty: 0, encodeThrows: 0, readThrows: 0 }

  constructor(wanted: Parameters<typeof mediaProfile>[0], send: SendFrame) {
    this.profile = mediaProfile(wanted)
    this.send = send
    this.ladder = txLadder(this.profile.br, this.profile.fd)
  }

  async start(): Promise<void> {
    const { br, fd } = this.profile
    const trusted = await this.probe()
    this.slot = new TxSlot(br, fd, trusted)
    this.encoder = this.encode(0, this.profile)
  }

  /** Whether the encoder promises packets of one size. */
  private async probe(): Promise<boolean> {
    try {
      for (this.index = 0; this.index < LAST; this.index++) {
        const { supported, config } = await AudioEncoder.isConfigSupported(configAt(this.index, this.profile))
        if (!supported) continue
        const echoed = config as Settings | undefined
        return this.index === 0 && echoed?.bitrateMode === 'constant' && echoed.opus?.frameDuration === this.profile.fd
      }
    } catch {
      // It cannot say.
    }
    return false
  }

  private encode(gen: number, profile: MediaProfile): AudioEncoder {
    for (;;) {
      const encoder: AudioEncoder = new AudioEncoder({
        output: (chunk) => this.packet(chunk, gen),
        error: (error) => {
          console.warn('[call] encoder:', messageOf(error))
          if (this.over || this.encoder !== encoder || this.index === LAST) return
          this.index++
          try {
            this.encoder = this.encode(gen, profile)
          } catch {
            // No plainer one works either.
          }
        },
      })
      try {
        encoder.configure(configAt(this.index, profile))
        if (this.index > 0) this.slot.widen()
        return encoder
      } catch (error) {
        if (this.index === LAST) throw error
        this.index++
      }
    }
  }

  private get ctl(): number {
    return (this.level & 15) | (this.rxWant << 4)
  }

  private packet(chunk: EncodedAudioChunk, gen: number): void {
    if (this.over) return
    const bytes = new Uint8Array(chunk.byteLength)
    chunk.copyTo(bytes)
    const slot = bytes.length && this.slot.fit(bytes.length, gen)
    const { counts } = this
    counts.encoded++
    counts[slot ? 'sent' : 'comfort']++
    if (!slot) counts[bytes.length ? 'droppedOversize' : 'droppedEmpty']++
    // A packet is never cut: in its place goes a frame without sound, of the same size.
    if (slot) this.send(FRAME_TYPE_MEDIA, bytes, slot, this.ctl)
    else this.send(FRAME_TYPE_COMFORT, new Uint8Array(), this.slot.slot, this.ctl)
  }

  /** Takes the samples of a microphone with this rate. */
  listener(rate: number): (samples: Float32Array) => void {
    return blocker(rate, (block) => {
      if (this.encoder?.state !== 'configured') return
      // The platform silences a muted track. This holds where it does not.
      if (this.muted) block.fill(0)
      this.counts.framesIn++
      this.heard.take(block)
      const data = new AudioData({
        format: 'f32-planar', sampleRate: MEDIA_SR, numberOfFrames: BLOCK_SAMPLES, numberOfChannels: 1, timestamp: this.timestamp,
        data: block as Float32Array<ArrayBuffer>,
      })
      this.timestamp += MEDIA_CAPTURE_US
      try {
        this.encoder.encode(data)
      } catch (error) {
        this.counts.encodeThrows++
        console.warn('[call] encode:', messageOf(error))
      } finally {
        data.close()
      }
    })
  }

  /** The other side asks for fewer bits, or for more again. Encoders heed a change only when they are new. */
  onPeerCtl(ctl: number): void {
    if (!this.profile.step || !this.encoder) return
    const t = performance.now()
    const level = txNextLevel(this.level, this.ladder.length, ctl >> 4, t - this.steppedAt)
    if (level === this.level) return
    const { br, fd } = this.ladder[level]!
    const old = this.encoder
    try {
      this.encoder = this.encode(this.gen + 1, { ...this.profile, br, fd })
    } catch {
      return
    }
    void old.flush().catch(() => {}).finally(() => old.state === 'closed' || old.close())
    this.gen++
    this.level = level
    this.steppedAt = t
    this.slot.retarget(br, fd, this.gen)
  }

  /** One frame of the microphone could not be read. */
  missed(): void {
    this.counts.readThrows++
  }

  figures() {
    const { br, fd, slot, wide } = this.slot
    const { rms: inRms, highest: inRmsMax } = this.heard
    return {
      ...this.counts, encState: this.encoder?.state ?? 'none', level: this.level, br, fd, slot, trusted: !wide, wide, inRms, inRmsMax,
    }
  }

  stop(): void {
    this.over = true
    if (this.encoder && this.encoder.state !== 'closed') this.encoder.close()
  }
}
