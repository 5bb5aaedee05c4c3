/**
 * Which bytes of the media data are samples of a track that stays. Everything between them goes: the samples of other
 * tracks, padding, whatever was hidden there.
 */
import { _vsU16, _vsU32 } from '../bytes.ts'
import { payloadOf, type BoxRef } from './boxes.ts'
import { _VS_MAX_NODES, _vsZ, type StripPlan } from './plan.ts'
import { _vsU64 } from './reader.ts'
import { _vsFail, Refusal } from './refusal.ts'
import type { NalLayout } from './units.ts'

export const TABLES = ['stsc', 'stsz', 'stz2', 'stco', 'co64', 'stts'] as const
export type SampleTables = { [name in (typeof TABLES)[number]]?: BoxRef }

export interface SoundLayout {
  fmt: string
  ch: number
  bits: number
  /** Samples and bytes of one packet. */
  spf: number
  bpf: number
}

/** What of a track tells where its samples lie. */
export interface SampledTrack {
  handler: string
  st?: SampleTables
  snd?: SoundLayout
  nal?: NalLayout
  /** Start and size of each sample, for the walk through its units. */
  ns: number[]
}

export interface Ranges {
  /** Pairs of start and end of what stays; an end of -1 isn't known. */
  R: number[]
  /** Where the chunks and runs of every track begin, kept or not. */
  starts: number[]
  /** A dropped track's table could not be read. */
  blind: boolean
}

/** Bits of a sample; 0 where the track says so itself. */
const _VS_PCM_BITS: Record<string, number> = {
  'raw ': 8, twos: 0, sowt: 0, NONE: 0, in24: 24, in32: 32, fl32: 32, fl64: 64, ulaw: 8, alaw: 8,
}

interface Table {
  n: number
  at: number
}

function _vsTable(b: Uint8Array, k: BoxRef | undefined, entry: number, hdr: number): Table | undefined {
  if (!k) return undefined
  const at = k.i + k.hd + 4 + hdr
  const n = payloadOf(k) < 4 + hdr ? Infinity : _vsU32(b, at - 4)
  if (at + n * entry > k.i + k.sz) _vsFail(`bad-${k.t}`)
  return { n, at }
}

export function dropTrack(b: Uint8Array, T: SampledTrack, ranges: Ranges): void {
  try {
    eachChunk(b, T, ranges, (offset) => { ranges.starts.push(offset) })
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    ranges.blind = true
  }
}

function eachChunk(b: Uint8Array, { st }: SampledTrack, { starts }: Ranges, visit: (offset: number, chunk: number) => void): void {
  const wide = st?.co64
  const chunks = wide ? _vsTable(b, wide, 8, 4) : _vsTable(b, st?.stco, 4, 4)
  if (!chunks) return
  if (starts.length + chunks.n > _VS_MAX_NODES) _vsFail('too-many-chunks')
  for (let i = 0; i < chunks.n; i++) visit(wide ? _vsU64(b, chunks.at + 8 * i) : _vsU32(b, chunks.at + 4 * i), i + 1)
}

/** The samples of a track that stays. */
export function _vsTrakRanges(b: Uint8Array, T: SampledTrack, ranges: Ranges): void {
  let lengthOf: ((offset: number, chunk: number) => number) | undefined
  eachChunk(b, T, ranges, (offset, chunk) => {
    lengthOf ??= chunkLengths(b, T)
    const length = lengthOf(offset, chunk)
    if (!length) return
    ranges.R.push(offset, length < 0 ? -1 : offset + length)
    ranges.starts.push(offset)
  })
}

/** Gives the length of each chunk, asked for in order; -1 where nobody can tell. */
function chunkLengths(b: Uint8Array, T: SampledTrack): (offset: number, chunk: number) => number {
  const runs = _vsTable(b, T.st!.stsc, 12, 4)
  if (!runs?.n || _vsU32(b, runs.at) !== 1) _vsFail('bad-stsc')
  const sizes = sampleSizes(b, T.st!)
  const times = T.handler === 'soun' && sizes.constant ? _vsTable(b, T.st!.stts, 8, 4) : undefined
  const isPlain = times?.n === 1 && _vsU32(b, times.at + 4) === 1
  let run = 0
  let sample = 0
  return (offset, chunk) => {
    while (run + 1 < runs!.n && _vsU32(b, runs!.at + 12 * (run + 1)) <= chunk) run++
    const samples = _vsU32(b, runs!.at + 12 * run + 4)
    if (isPlain) return soundLength(T.snd, samples)
    const taken = Math.max(0, Math.min(samples, sizes.n - sample))
    let length = 0
    if (sizes.constant && !T.nal) length = taken * sizes.constant
    else {
      for (let i = 0; i < taken; i++) {
        const size = sizes.of(sample + i)
        if (T.nal) listSample(T, offset + length, size)
        length += size
      }
    }
    sample += samples
    return length
  }
}

function listSample({ ns }: SampledTrack, start: number, size: number): void {
  if (!size) return
  if (ns.length >= 2 * _VS_MAX_NODES) _vsFail('too-many-samples')
  ns.push(start, size)
}

interface Sizes {
  n: number
  /** The size of every sample, or 0 when each has its own. */
  constant: number
  of: (sample: number) => number
}

function sampleSizes(b: Uint8Array, { stsz, stz2 }: SampleTables): Sizes {
  const k = stsz ?? stz2 ?? _vsFail('bad-stbl')
  const start = k.i + k.hd
  const at = start + 12
  const fits = (bytes: number): boolean => at + bytes <= k.i + k.sz
  const n = _vsU32(b, start + 8)
  if (stsz) {
    const constant = fits(0) ? _vsU32(b, start + 4) : 0
    if (!fits(constant ? 0 : 4 * n)) _vsFail('bad-stsz')
    return { n, constant, of: constant ? () => constant : (i) => _vsU32(b, at + 4 * i) }
  }
  const bits = b[start + 7]!
  if (![4, 8, 16].includes(bits) || !fits(Math.ceil((n * bits) / 8))) _vsFail('bad-stz2')
  return {
    n, constant: 0,
    of: (i) => (bits === 16 ? _vsU16(b, at + 2 * i) : bits === 8 ? b[at + i]! : (b[at + (i >> 1)]! >> (i & 1 ? 0 : 4)) & 15),
  }
}

/** Uncompressed sound states the size of one channel's sample, or none at all: its layout decides. */
function soundLength(snd: SoundLayout | undefined, samples: number): number {
  if (!snd) return -1
  const { fmt, ch, bits, spf, bpf } = snd
  if (spf > 1) return bpf ? (spf >= 160 ? Math.ceil(samples / spf) : Math.floor(samples / spf)) * bpf : -1
  if (Object.hasOwn(_VS_PCM_BITS, fmt)) return samples * ((_VS_PCM_BITS[fmt] || bits) >> 3) * ch
  return fmt === 'lpcm' && bits ? samples * (bits >> 3) * ch : -1
}

/** The runs of one track in one fragment. Gives where its data ends, from which the next track's may go on. */
export function fragmentRuns(
  b: Uint8Array, kids: readonly BoxRef[], ranges: Ranges,
  { moof, previousEnd, defaultSize, track }: {
    moof: number
    previousEnd: number | undefined
    defaultSize: (id: number) => number
    /** Nothing for a track that goes. */
    track: (id: number) => SampledTrack | undefined
  },
): { id: number; end: number } {
  const header = kids.find((k) => k.t === 'tfhd')
  if (!header || payloadOf(header) < 8) _vsFail('bad-traf')
  const start = header!.i + header!.hd
  const flags = _vsU32(b, start) & 0xffffff
  const id = _vsU32(b, start + 4)
  let at = start + 8
  const field = (flag: number, length: number): number | undefined => {
    if (!(flags & flag)) return undefined
    at += length
    return at - length
  }
  const baseAt = field(1, 8)
  field(2, 4)
  field(8, 4)
  const sizeAt = field(0x10, 4)
  field(0x20, 4)
  if (at > header!.i + header!.sz) _vsFail('bad-tfhd')
  const base = baseAt !== undefined ? _vsU64(b, baseAt) : flags & 0x20000 ? moof : previousEnd ?? moof
  const usual = sizeAt !== undefined ? _vsU32(b, sizeAt) : defaultSize(id)
  const kept = track(id)
  let end = base
  for (const run of kids) if (run.t === 'trun') end = oneRun(b, run, ranges, { base, end, usual, kept })
  return { id, end }
}

function oneRun(
  b: Uint8Array, k: BoxRef, { starts, R }: Ranges,
  { base, end, usual, kept }: { base: number; end: number; usual: number; kept: SampledTrack | undefined },
): number {
  const start = k.i + k.hd
  if (payloadOf(k) < 8) _vsFail('bad-trun')
  const flags = _vsU32(b, start) & 0xffffff
  const count = _vsU32(b, start + 4)
  const first = start + 8 + (flags & 1 ? 4 : 0) + (flags & 4 ? 4 : 0)
  const step = 4 * [0x100, 0x200, 0x400, 0x800].filter((flag) => flags & flag).length
  if (first + step * count > k.i + k.sz) _vsFail('bad-trun')
  const from = flags & 1 ? base + (_vsU32(b, start + 8) | 0) : end
  const sizeAt = first + (flags & 0x100 ? 4 : 0)
  const sizeOf = (i: number): number => (flags & 0x200 ? _vsU32(b, sizeAt + step * i) : usual)
  let length = 0
  if (flags & 0x200) for (let i = 0; i < count; i++) length += sizeOf(i)
  else length = count * usual
  if (starts.length > _VS_MAX_NODES) _vsFail('too-many-chunks')
  if (!length) return from
  if (kept?.nal) {
    if (kept.ns.length / 2 + count > _VS_MAX_NODES) _vsFail('too-many-samples')
    for (let i = 0, at = from; i < count; at += sizeOf(i++)) listSample(kept, at, sizeOf(i))
  }
  starts.push(from)
  if (kept) R.push(from, from + length)
  return from + length
}

/**
 * Proves that each range lies in media data and shares no byte with another chunk, whose samples a forged size could keep.
 * Then zeros everything around them.
 */
export function keepOnly(P: StripPlan, { R, starts, blind }: Ranges, payloads: readonly (readonly [start: number, end: number])[]): void {
  const sorted = Float64Array.from(starts).sort()
  const froms = new Float64Array(R.length / 2)
  const ends = new Float64Array(R.length / 2)
  for (let i = 0; i < froms.length; i++) {
    const from = R[2 * i]!
    let end = R[2 * i + 1]!
    const payload = payloads[firstAbove(payloads.length, (at) => payloads[at]![0] > from) - 1]
    if (!payload || from >= payload[1]) return _vsFail('sample-outside-mdat')
    const after = firstAbove(sorted.length, (at) => sorted[at]! > from)
    if (sorted[after - 1] !== from || sorted[after - 2] === from) _vsFail('chunk-overlap')
    const next = sorted[after] ?? Infinity
    if (end < 0) {
      if (blind) _vsFail('pcm-layout')
      end = Math.min(next, payload[1])
    } else if (next < end) _vsFail('chunk-overlap')
    if (end > payload[1]) _vsFail('sample-outside-mdat')
    froms[i] = from
    ends[i] = end
  }
  // They share no byte, so starts and ends sorted apart still belong together.
  froms.sort()
  ends.sort()
  let i = 0
  for (const [start, stop] of payloads) {
    let at = start
    const zeroTo = (end: number): void => {
      _vsZ(P, at, end - at)
      P.gap += Math.max(0, end - at)
    }
    for (; i < froms.length && froms[i]! < stop; i++) {
      zeroTo(froms[i]!)
      at = ends[i]!
    }
    zeroTo(stop)
  }
}

/** The first index for which `isAbove` holds, in a list where it holds for all that follow. */
function firstAbove(length: number, isAbove: (at: number) => boolean): number {
  let [low, high] = [0, length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (isAbove(middle)) high = middle
    else low = middle + 1
  }
  return low
}
