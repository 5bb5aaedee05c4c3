/** Puts frames back in their order, waits a little for a late one, and conceals what stays away. */
import { JITTER_ADAPT_MAX_MS, JITTER_MAX_MS, JITTER_TARGET_MS, MEDIA_FRAME_US } from './constants.ts'

/** A longer pause says nothing of the line's evenness. */
const GAP_MAX_MS = 500
/** Against quotients that a fraction of a millisecond would round up. */
const TINY = 1e-9
const LOG_EVERY = 250

export class JitterBuffer {
  head = -1
  started = false
  frameMs: number
  target = 0
  max = 0
  holes = 0
  decoded = 0
  dropped = 0
  /** Rebuilds a missing frame from what the next one carries; conceals it with what the decoder remembers. */
  onHoleFec: ((seq: number, nextOpus: Uint8Array, ms: number) => void) | null = null
  onPlc: ((ms: number) => void) | null = null

  private readonly held = new Map<number, Uint8Array | null>()
  private readonly onDecode: (packet: Uint8Array, seq: number) => void
  private readonly onComfort: (seq: number, ms: number) => void
  private readonly adaptive: boolean
  private arrived = -1
  private level = 0
  private measured = false
  private logged = 0

  constructor(
    onDecode: (packet: Uint8Array, seq: number) => void, onComfort: (seq: number, ms: number) => void,
    { adaptive = false, frameMs = MEDIA_FRAME_US / 1000 } = {},
  ) {
    this.onDecode = onDecode
    this.onComfort = onComfort
    this.adaptive = adaptive
    this.frameMs = frameMs
    this._retune()
  }

  /** `packet` is null for a frame without sound; `arrival` a steady clock's time. */
  push(seq: number, packet: Uint8Array | null, arrival?: number | null, ms?: number): void {
    if (ms && ms !== this.frameMs) {
      this.frameMs = ms
      this._retune()
    }
    if (this.adaptive && arrival !== undefined && arrival !== null) {
      const gap = arrival - this.arrived
      if (this.arrived >= 0 && gap > 0 && gap < GAP_MAX_MS) {
        this.level = 0.85 * this.level + 0.15 * Math.abs(gap - this.frameMs)
        this.measured = true
        this._retune()
      }
      this.arrived = arrival
    }
    if ((this.started && seq < this.head) || this.held.has(seq)) {
      this.dropped++
      return
    }
    this.held.set(seq, packet)
    if (!this.started && this.held.size >= this.target) {
      this.started = true
      this.head = Math.min(...this.held.keys())
    }
    this.flush()
  }

  /** Also called by the clock: a gap is given up when nothing comes any more. */
  flush(): void {
    if (!this.started) return
    for (;;) {
      const packet = this.held.get(this.head)
      if (packet !== undefined) {
        this.held.delete(this.head)
        if (packet) {
          this.onDecode(packet, this.head)
          this.decoded++
        } else {
          this.conceal()
        }
      } else {
        const next = this.onHoleFec && this.held.get(this.head + 1)
        if (next) {
          this.onHoleFec!(this.head, next, this.frameMs)
          this.holes++
        } else if (this.held.size >= this.max) {
          // A long silence of the line: nobody hears a hundred gaps in a row.
          const first = Math.min(...this.held.keys())
          if (first - this.head > this.max) {
            this.holes += first - this.head - this.max
            this.head = first - this.max
          }
          this.conceal()
        } else {
          break
        }
      }
      this.head++
    }
    if (this.holes - this.logged < LOG_EVERY) return
    this.logged = this.holes
    console.info(`[call] jitter: ${this.holes} holes, ${this.decoded} decoded, ${this.dropped} dropped, ${this.target}/${this.max} of ${this.frameMs} ms`)
  }

  private conceal(): void {
    this.holes++
    if (this.onPlc) this.onPlc(this.frameMs)
    else this.onComfort(this.head, this.frameMs)
  }

  private _retune(): void {
    const frames = (ms: number) => Math.ceil(ms / this.frameMs - TINY)
    if (this.adaptive && this.measured) {
      this.target = Math.min(frames(JITTER_ADAPT_MAX_MS), Math.max(2, 1 + Math.round(this.level / this.frameMs)))
      this.max = 2 * this.target + frames(40)
    } else {
      this.target = Math.max(2, frames(JITTER_TARGET_MS))
      this.max = Math.max(this.target + 1, frames(JITTER_MAX_MS))
    }
  }
}
