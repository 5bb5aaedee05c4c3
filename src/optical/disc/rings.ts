/** From pixels on a circle to bits, and from the outer ring's bits to where the code begins. */
import type { Pixels } from '../pixels.ts'
import { DATA_RINGS, FRAME_BITS, SECTORS, SYNC_AT, SYNC_PAT, VERSION } from './frame.ts'
import { TOTAL_SHARDS } from './shards.ts'

/** How a circle of the drawing lies in a picture taken from the side: turned, and pressed along one axis. */
export interface EllipseMap {
  cx: number
  cy: number
  angle: number
  /** Pixels for each unit of the drawing. */
  sx: number
  sy: number
}
type Shape = Pick<EllipseMap, 'angle' | 'sx' | 'sy'>
type Point = readonly [x: number, y: number]

/** What lies beside the picture counts as white. */
export function sampleGray(data: Uint8ClampedArray, W: number, H: number, x: number, y: number): number {
  const column = Math.round(x)
  const row = Math.round(y)
  if (column < 0 || row < 0 || column >= W || row >= H) return 255
  const at = 4 * (row * W + column)
  return 0.299 * data[at]! + 0.587 * data[at + 1]! + 0.114 * data[at + 2]!
}

/** Only the middle of a sector is looked at: its neighbours never add to it. */
const TAPS = [-0.2, -0.1, 0, 0.1, 0.2]

function sample({ data, width, height }: Pixels, n: number, turn: number, place: (angle: number) => Point): Float64Array {
  const step = (2 * Math.PI) / n
  return Float64Array.from({ length: n }, (_, sector) => {
    let sum = 0
    for (const tap of TAPS) sum += sampleGray(data, width, height, ...place((sector + 0.5 + tap) * step + turn))
    return sum / TAPS.length
  })
}

export function sampleRingRot(
  image: Pixels, cx: number, cy: number, radius: number, n: number, rotSectors: number, fineRad: number,
): Float64Array {
  const turn = ((rotSectors * 2 * Math.PI) / n + fineRad) % (2 * Math.PI)
  return sample(image, n, turn, (angle) => [cx + radius * Math.cos(angle), cy + radius * Math.sin(angle)])
}

export const sampleRing = (image: Pixels, cx: number, cy: number, radius: number, n: number): Float64Array =>
  sampleRingRot(image, cx, cy, radius, n, 0, 0)

export function affinePoint({ angle, sx, sy }: Shape, cx: number, cy: number, r: number, theta: number): Point {
  const lx = sx * r * Math.cos(theta)
  const ly = sy * r * Math.sin(theta)
  return [cx + Math.cos(angle) * lx - Math.sin(angle) * ly, cy + Math.sin(angle) * lx + Math.cos(angle) * ly]
}

/** `radius` in units of the drawing. */
export function sampleRingAffine(
  image: Pixels, cx: number, cy: number, radius: number, n: number, rotSectors: number, fineRad: number, xf: Shape,
): Float64Array {
  const turn = ((rotSectors * 2 * Math.PI) / n + fineRad) % (2 * Math.PI)
  return sample(image, n, turn, (angle) => affinePoint(xf, cx, cy, radius, angle))
}

// ── Dark or light ────────────────────────────────────────────────────────────────────────────────────────────────

const BINS = 64
const binOf = (value: number): number => Math.min(BINS - 1, Math.max(0, Math.floor(value) >> 2))
const mean = (values: ArrayLike<number>): number => Array.from(values).reduce((sum, value) => sum + value, 0) / values.length

/** The cut that parts the greys of one ring best: light falls unevenly on a screen. */
export function otsuThreshold(gray: ArrayLike<number>): { th: number; spread: number } {
  const values = Array.from(gray)
  const bins = new Uint32Array(BINS)
  for (const value of values) bins[binOf(value)]!++
  const whole = bins.reduce((sum, count, bin) => sum + count * bin, 0)

  let [kept, best, below, sumBelow] = [BINS / 2, -1, 0, 0]
  for (let bin = 0; bin < BINS; bin++) {
    below += bins[bin]!
    sumBelow += bins[bin]! * bin
    const above = values.length - below
    if (!below) continue
    if (!above) break
    const apart = sumBelow / below - (whole - sumBelow) / above
    const variance = below * above * apart * apart
    if (variance > best) [kept, best] = [bin, variance]
  }
  const dark = values.filter((value) => binOf(value) <= kept)
  const light = values.filter((value) => binOf(value) > kept)
  const th = dark.length && light.length ? (mean(dark) + mean(light)) / 2 : (kept + 0.5) * 4
  return { th, spread: Math.max(...values) - Math.min(...values) }
}

const below = (gray: ArrayLike<number>, th: number): Uint8Array => Uint8Array.from(gray, (value) => (value < th ? 1 : 0))

const FLAT = 30

/** A ring of one colour has no cut of its own. */
export function ringToBits(gray: ArrayLike<number>): Uint8Array {
  const { th, spread } = otsuThreshold(gray)
  return below(gray, spread < FLAT ? 128 : th)
}

/** `conf`: how far apart the dark and the light quarter lie. */
export function binarizeRing(gray: ArrayLike<number>): { bits: Uint8Array; conf: number } {
  const sorted = Float64Array.from(gray).sort()
  const at = (part: number): number => sorted[Math.floor(part * sorted.length)]!
  return { bits: below(gray, otsuThreshold(gray).th), conf: at(0.75) - at(0.25) }
}

// ── The outer ring ───────────────────────────────────────────────────────────────────────────────────────────────

/** Dark, light, or −1 where frames differ. */
export function buildSyncReference(): Int8Array {
  const reference = new Int8Array(SECTORS).fill(-1)
  reference.set(SYNC_PAT)
  for (let sector = SYNC_AT.guard; sector < SECTORS; sector++) {
    reference[sector] = sector < SYNC_AT.dark ? 1 - (sector % 2) : Number(sector < SYNC_AT.light)
  }
  return reference
}
const SYNC_REF = buildSyncReference()
/** The sectors that are the same in every frame, with the sign that a dark one adds. */
const FIXED = Array.from(SYNC_REF, (bit, sector) => [sector, bit ? 1 : -1] as const).filter(([sector]) => SYNC_REF[sector]! >= 0)

/** How well the values fit the reference at each turn; `values` are the higher the darker, around 0. */
function correlate(values: ArrayLike<number>): Float64Array {
  return Float64Array.from({ length: SECTORS }, (_, shift) => {
    let score = 0
    for (const [sector, sign] of FIXED) score += sign * values[(sector + shift) % SECTORS]!
    return score
  })
}

/** The measure for every search of place and size: it grows smoothly towards the right one, which counted bits do not. */
export function syncAnalog(gray: ArrayLike<number>): { shift: number; score: number } {
  const middle = mean(gray)
  const scores = correlate(Float64Array.from(gray, (value) => middle - value))
  const score = Math.max(...scores)
  return { shift: scores.indexOf(score), score }
}

/** `shift`: the sector of the picture where the ring begins. `margin`: how far the second best turn lies behind. */
export function findTheta0(bits: ArrayLike<number>): { shift: number; score: number; margin: number } {
  const scores = correlate(Array.from(bits, (bit) => (bit ? 1 : -1)))
  const score = Math.max(...scores)
  const shift = scores.indexOf(score)
  return { shift, score, margin: score - Math.max(...scores.filter((_, at) => at !== shift)) }
}

const MAX_GUARD_ERRORS = 10
const MIN_DARK = 7
const MIN_LIGHT = 15

export function decodeR6(bits: ArrayLike<number>, theta0: number): { frameId: number; generation: number; ok: boolean } {
  const bit = (sector: number): number => (bits[(sector + theta0) % SECTORS] ? 1 : 0)
  const number = (from: number, count: number): number => Array.from({ length: count }, (_, at) => bit(from + at)).reduce((sum, next) => sum * 2 + next, 0)
  const right = (from: number, to: number): number =>
    Array.from({ length: to - from }, (_, at) => from + at).filter((sector) => bit(sector) === SYNC_REF[sector]).length
  const guardErrors = SYNC_AT.dark - SYNC_AT.guard - right(SYNC_AT.guard, SYNC_AT.dark)
  return {
    frameId: number(SYNC_AT.frameId, 8) % TOTAL_SHARDS,
    generation: number(SYNC_AT.generation, 8),
    ok: number(SYNC_AT.version, 4) === VERSION && guardErrors <= MAX_GUARD_ERRORS
      && right(SYNC_AT.dark, SYNC_AT.light) >= MIN_DARK && right(SYNC_AT.light, SECTORS) >= MIN_LIGHT,
  }
}

/** The data rings turned back, all by the same number of sectors. */
export function unpermutePhase(bitsPhys: ArrayLike<number>, phase: number): Uint8Array {
  const bits = new Uint8Array(FRAME_BITS)
  for (let ring = 0; ring < DATA_RINGS; ring++) {
    const start = ring * SECTORS
    for (let sector = 0; sector < SECTORS; sector++) bits[start + sector] = bitsPhys[start + ((sector + phase + SECTORS) % SECTORS)]!
  }
  return bits
}
