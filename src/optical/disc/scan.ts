/** One picture of a camera: a frame of the code, or how far the reading came. */
import type { Pixels } from '../pixels.ts'
import { DISC_RADIUS, RADII, SYNC_RADIUS } from './draw.ts'
import { zcc1FindCode, type GrayField } from './find.ts'
import { bitsToBytes, DATA_RINGS, FRAME_BITS, parseZccFrame, phaseForFrame, SECTORS } from './frame.ts'
import { estimateDiscEllipse, refineAffineSync, zcc1Refine } from './register.ts'
import { binarizeRing, decodeR6, findTheta0, ringToBits, sampleRing, sampleRingAffine, sampleRingRot, unpermutePhase } from './rings.ts'
import { TOTAL_SHARDS } from './shards.ts'

const FIELD_MAX = 480
const LEAST = { confidence: 25, margin: 12 }
/** Below it the place is looked for once more. */
const GOOD_MARGIN = 50
/** In sectors; the smallest that helps is the right one. */
const FINE_CANDIDATES = Array.from({ length: 18 }, (_, at) => (at % 2 ? 1 : -1) * 0.05 * (Math.floor(at / 2) + 1))

export interface Place {
  cx: number
  cy: number
  /** Of the outer ring, in pixels of the picture. */
  r: number
}
/** What two pictures may agree on where neither is clean: for `FrameVoters`. */
export interface Candidate {
  bits: Uint8Array
  frameId: number
  generation: number
}
export type ScannedFrame = Place & { frame: Uint8Array & { bits: Uint8Array }; frameId: number; generation: number; sharp: number }
export type Scanned = ScannedFrame | (Place & { partial: true; sharp: number; candidate?: Candidate })

function grayField({ data, width, height }: Pixels): GrayField & { scale: number } {
  const scale = Math.min(1, FIELD_MAX / Math.max(width, height))
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number]
  const gray = new Uint8Array(w * h)
  for (let at = 0; at < gray.length; at++) {
    const left = Math.round((at % w) / scale)
    const top = Math.round(Math.floor(at / w) / scale)
    let sum = 0
    for (let y = top; y < top + 3; y++) {
      for (let x = left; x < left + 3; x++) {
        const pixel = 4 * (Math.min(y, height - 1) * width + Math.min(x, width - 1))
        sum += 0.299 * data[pixel]! + 0.587 * data[pixel + 1]! + 0.114 * data[pixel + 2]!
      }
    }
    gray[at] = sum / 9
  }
  return { data: gray, width: w, height: h, scale }
}

/** How much neighbours differ: high where the picture is in focus. */
function sharpness({ data, width, height }: GrayField): number {
  let [count, sum, squares] = [0, 0, 0]
  for (let y = 1; y < height - 1; y++) {
    for (let at = y * width + 1; at < (y + 1) * width - 1; at++) {
      const edge = 4 * data[at]! - data[at - width]! - data[at + width]! - data[at - 1]! - data[at + 1]!
      count++
      sum += edge
      squares += edge * edge
    }
  }
  return count ? Math.round(squares / count - (sum / count) ** 2) : 0
}

type Read = Pick<ScannedFrame, 'frame' | 'frameId' | 'generation'>

/** The checksum decides by how much the rings were turned; `hint` only comes first. */
function tryAllPhases(bits: Uint8Array, hint: number): Omit<Read, 'generation'> | undefined {
  for (const frameId of new Set([hint, ...Array(TOTAL_SHARDS).keys()])) {
    const logical = unpermutePhase(bits, phaseForFrame(frameId))
    const frame = bitsToBytes(logical)
    if (parseZccFrame(frame)) return { frame: Object.assign(frame, { bits: logical }), frameId }
  }
  return undefined
}

/** Reads the data rings, when the outer ring says that this is a code. `ringAt` samples one from where the outer one begins. */
function readRings(
  outer: Uint8Array, ringAt: (ring: number, shift: number, fineRad: number) => Float64Array,
): { read?: Read; candidate?: Candidate } {
  const { shift, margin } = findTheta0(outer)
  const sync = decodeR6(outer, shift)
  if (margin < LEAST.margin || !sync.ok) return {}
  const { frameId: hint, generation } = sync
  const samplePhysical = (fine: number): Uint8Array => {
    const bits = new Uint8Array(FRAME_BITS)
    for (let ring = 0; ring < DATA_RINGS; ring++) bits.set(ringToBits(ringAt(ring, shift, (fine * 2 * Math.PI) / SECTORS)), ring * SECTORS)
    return bits
  }
  const plain = samplePhysical(0)
  const candidate = { bits: unpermutePhase(plain, phaseForFrame(hint)), frameId: hint, generation }
  let read = tryAllPhases(plain, hint)
  for (let at = 0; !read && at < FINE_CANDIDATES.length; at++) read = tryAllPhases(samplePhysical(FINE_CANDIDATES[at]!), hint)
  return { read: read && { ...read, generation }, candidate }
}

/** Null: there is no code. A partial answer tells where one is; a candidate in it is worth a vote. */
export async function zcc1ScanFrame(image: Pixels): Promise<Scanned | null> {
  const field = grayField(image)
  const sharp = sharpness(field)
  const code = zcc1FindCode(field.data, field.width, field.height)
  if (!code) return null
  const found: Place = { cx: code.cx / field.scale, cy: code.cy / field.scale, r: code.r / field.scale }

  const outerAt = ({ cx, cy, r }: Place) => binarizeRing(sampleRing(image, cx, cy, r, SECTORS))
  let place = found
  let outer = outerAt(place)
  if (outer.conf < LEAST.confidence) return { partial: true, ...found, sharp }
  if (findTheta0(outer.bits).margin < GOOD_MARGIN) {
    place = zcc1Refine(image, found.cx, found.cy, found.r)
    outer = outerAt(place)
  }
  const round = readRings(outer.bits, (ring, shift, fine) =>
    sampleRingRot(image, place.cx, place.cy, (place.r * RADII[ring]!) / SYNC_RADIUS, SECTORS, shift, fine))
  if (round.read) return { ...round.read, ...found, sharp }

  const ellipseAround = ({ cx, cy }: Pick<Place, 'cx' | 'cy'>) => estimateDiscEllipse(image, cx, cy, (place.r * DISC_RADIUS) / SYNC_RADIUS)
  // A circle fits the disc badly from the side. Each look from the last one's middle comes closer to the right one.
  let seed = ellipseAround(found)
  for (let look = 0; look < 3 && seed; look++) seed = ellipseAround(seed)
  if (!seed) return { partial: true, ...found, sharp, candidate: round.candidate }
  const { cx, cy } = seed
  const shape = refineAffineSync(image, cx, cy, seed)
  const ringAt = (radius: number, shift = 0, fine = 0): Float64Array => sampleRingAffine(image, cx, cy, radius, SECTORS, shift, fine, shape)
  const tilted = readRings(binarizeRing(ringAt(SYNC_RADIUS)).bits, (ring, shift, fine) => ringAt(RADII[ring]!, shift, fine))
  if (tilted.read) return { ...tilted.read, cx, cy, r: (SYNC_RADIUS * (shape.sx + shape.sy)) / 2, sharp }
  return { partial: true, ...found, sharp, candidate: tilted.candidate ?? round.candidate }
}
