/**
 * The clock of a call's sound: samples come in bursts and leave evenly. After a stall the newest sound counts, so that a
 * conversation never falls behind for good; what has to go goes in quiet moments, or in pieces too short to be heard.
 */
const LENGTH = 48_000
const CROSSFADE = 32
const WINDOW = 48_000
const QUIET = 0.008
const LOUD_EVERY = 8
const LOUD_SKIP = 32
const CAP_MAX = 24_000
const FRAME = 960
const COMFORT_LEVEL = 0.003
const REPORT_EVERY = 4800

/** In samples. */
export interface RingSettings {
  target: number
  frame: number
  cap: number
}
export type RingMessage = { cfg: RingSettings } | { comfort: number | true } | Float32Array
/** The end of the n-th dry spell; or all samples left out so far. */
export type RingReport = { under: number; ms: number } | { drop: number; at: number }

export class PlayoutRing {
  primed = false
  dropped = 0
  under = 0

  private readonly ring = new Float32Array(LENGTH)
  private readonly rate: number
  private readonly report: (report: RingReport) => void
  private readonly chance: () => number
  private read = 0
  private write = 0
  private target = 0
  private frame = FRAME
  private cap = CAP_MAX
  private comfort = 0
  private fed = false
  private drySince = -1
  private rendered = 0
  // What stays unplayed for a whole window is too much: it is drained.
  private lowest = Infinity
  private counted = 0
  private drain = 0
  private loud = 0
  private fading = 0
  private fadeFrom = 0
  private reported = 0
  private reportedAt = 0

  constructor(rate: number, report: (report: RingReport) => void, chance: () => number = Math.random) {
    this.rate = rate
    this.report = report
    this.chance = chance
  }

  get fill(): number {
    return (this.write - this.read + LENGTH) % LENGTH
  }

  message(data: RingMessage): void {
    if (data instanceof Float32Array) return this._write(data)
    if ('cfg' in data) {
      this.target = Math.trunc(data.cfg.target)
      this.frame = Math.trunc(data.cfg.frame) || FRAME
      this.cap = Math.min(CAP_MAX, Math.max(this.target + this.frame, Math.trunc(data.cfg.cap)))
    } else {
      this.comfort += data.comfort === true ? FRAME : data.comfort
    }
  }

  /** Fills one quantum; `at` is the audio clock's frame. */
  render(out: Float32Array, at: number): void {
    if (this.primed) this._govern(out.length)
    for (let i = 0; i < out.length; i++) out[i] = this.next(i)
    this.rendered += out.length
    if (this.dropped === this.reported || this.rendered - this.reportedAt < REPORT_EVERY) return
    this.reported = this.dropped
    this.reportedAt = this.rendered
    this.report({ drop: this.dropped, at })
  }

  private next(i: number): number {
    if (this.primed && this.read !== this.write) {
      const fresh = this.ring[this.read]!
      this.read = (this.read + 1) % LENGTH
      if (!this.fading) return fresh
      const old = this.ring[this.fadeFrom]!
      this.fadeFrom = (this.fadeFrom + 1) % LENGTH
      const share = this.fading-- / CROSSFADE
      return fresh * (1 - share) + old * share
    }
    if (this.comfort > 0) {
      this.comfort--
      return (this.chance() * 2 - 1) * COMFORT_LEVEL
    }
    if (this.primed) {
      this.primed = false
      this.fading = 0
      if (this.fed) {
        this.under++
        this.drySince = this.rendered + i
      }
    }
    return 0
  }

  private _write(block: Float32Array): void {
    if (this.drySince >= 0) {
      this.report({ under: this.under, ms: ((this.rendered - this.drySince) * 1000) / this.rate })
      this.drySince = -1
    }
    if (block.length > this.cap) {
      this.dropped += block.length - this.cap
      block = block.subarray(block.length - this.cap)
    }
    this._skip(this.fill + block.length - this.cap)
    const toEnd = Math.min(block.length, LENGTH - this.write)
    this.ring.set(block.subarray(0, toEnd), this.write)
    this.ring.set(block.subarray(toEnd), 0)
    this.write = (this.write + block.length) % LENGTH
    this.fed = true
    if (!this.primed && this.fill >= this.target) this.primed = true
  }

  private _skip(count: number): void {
    if (count <= 0) return
    if (this.primed && !this.fading) {
      this.fading = CROSSFADE
      this.fadeFrom = this.read
    }
    this.read = (this.read + count) % LENGTH
    this.dropped += count
  }

  private _govern(quantum: number): void {
    this.lowest = Math.min(this.lowest, this.fill)
    this.counted += quantum
    if (this.counted >= WINDOW) {
      this.drain = Math.max(0, this.lowest - this.target)
      this.lowest = Infinity
      this.counted = 0
    }
    if (!this.drain || this.fading) return
    let count = 0
    if (this._quiet(quantum)) count = quantum
    else if (++this.loud % LOUD_EVERY === 0) count = LOUD_SKIP
    count = Math.min(count, this.drain, this.fill - this.target - quantum)
    if (count <= 0) return
    this._skip(count)
    this.drain -= count
  }

  private _quiet(count: number): boolean {
    if (this.fill < count) return false
    for (let i = 0; i < count; i++) if (Math.abs(this.ring[(this.read + i) % LENGTH]!) > QUIET) return false
    return true
  }
}
