/** A recording as a file, and a file as sound again. */
import { OggWriter, readOgg } from './ogg.ts'
import { OPUS_RATE, type Opus } from '../../base/opus.ts'

const BITRATE = 48_000
const COMPLEXITY = 10
const FRAME = OPUS_RATE / 50
const BARS = 40
/** What is quieter than this all through shows as the little that it is. */
const QUIET = 0.03

export interface Note {
  bytes: Uint8Array
  /** Heights from 0 to 255, in the order of the sound. */
  wave: number[]
}

/** Takes samples in runs of any length while they are spoken. */
export class NoteWriter {
  private readonly encoder
  private readonly file
  private readonly frame = new Int16Array(FRAME)
  private readonly levels: number[] = []
  private filled = 0
  private samples = 0

  constructor(opus: Opus) {
    this.encoder = opus.encoder(BITRATE, COMPLEXITY)
    this.file = new OggWriter(this.encoder.lead, OPUS_RATE)
  }

  add(run: Float32Array): void {
    this.samples += run.length
    for (const sample of run) this.push(sample)
  }

  finish(): Note | undefined {
    const { samples } = this
    // What the codec holds back comes out behind the last word.
    for (let left = samples ? this.encoder.lead : 0; left > 0 || this.filled > 0; left--) this.push(0)
    this.encoder.free()
    return samples ? { bytes: this.file.finish(samples), wave: bars(this.levels) } : undefined
  }

  private push(sample: number): void {
    this.frame[this.filled++] = Math.max(-1, Math.min(1, sample)) * 0x7fff
    if (this.filled < FRAME) return
    this.filled = 0
    this.file.add(this.encoder.encode(this.frame), FRAME)
    this.levels.push(Math.sqrt(this.frame.reduce((sum, one) => sum + (one / 0x7fff) ** 2, 0) / FRAME))
  }
}

function bars(levels: readonly number[]): number[] {
  const count = Math.min(BARS, levels.length)
  const heights = Array.from({ length: count }, (_, bar) =>
    Math.max(...levels.slice(Math.floor((bar * levels.length) / count), Math.ceil(((bar + 1) * levels.length) / count))))
  const loudest = Math.max(QUIET, ...heights)
  // The ear takes half the strength for much more than half as loud.
  return heights.map((height) => Math.round(255 * (height / loudest) ** 0.7))
}

/** Stops after so many seconds, whatever the file goes on to claim. */
export function readNote(opus: Opus, bytes: Uint8Array, mostSeconds: number): Float32Array {
  const { lead, samples = Infinity, packets } = readOgg(bytes)
  const wanted = lead + Math.min(samples, mostSeconds * OPUS_RATE)
  const decoder = opus.decoder()
  const runs: Int16Array[] = []
  let length = 0
  try {
    for (const packet of packets) {
      if (length >= wanted) break
      const run = decoder.decode(packet)
      runs.push(run)
      length += run.length
    }
  } finally {
    decoder.free()
  }
  const sound = new Float32Array(Math.max(0, Math.min(length, wanted) - lead))
  let at = -lead
  for (const run of runs) {
    for (const sample of run) {
      if (at >= 0 && at < sound.length) sound[at] = sample / 0x8000
      at++
    }
  }
  return sound
}
