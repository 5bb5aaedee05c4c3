/** Where the crop square lies in the photo. It never leaves it, however far somebody drags or pinches. */
import type { Square } from '../../media/index.ts'

export const AVC_ZMAX = 4

export interface Point {
  x: number
  y: number
}

export interface Crop {
  /** Of the photo, in its pixels. */
  readonly iw: number
  readonly ih: number
  /** Side of the stage that shows the square, in pixels of the page; 0 until it is measured. */
  S: number
  /** At 1 the square is as large as the photo allows. */
  z: number
  /** Its centre, in pixels of the photo. */
  cx: number
  cy: number
}

export const newCrop = (iw: number, ih: number): Crop => ({ iw, ih, S: 0, z: 1, cx: iw / 2, cy: ih / 2 })

const shorter = ({ iw, ih }: Crop): number => Math.min(iw, ih)
/** Pixels of the stage for one of the photo. */
const avcK = (crop: Crop): number => (crop.S / shorter(crop)) * crop.z
const within = (value: number, low: number, high: number): number => Math.min(Math.max(value, low), high)

export function cropSquare(crop: Crop): Square {
  const side = shorter(crop) / crop.z
  return { x: crop.cx - side / 2, y: crop.cy - side / 2, side }
}

/** What lay under the one point of the stage lies under the other, at this zoom; as far as the photo reaches. */
export function avcMoveZoom(crop: Crop, from: Point, to: Point, zoom: number): void {
  if (!crop.S) return
  const half = crop.S / 2
  const before = avcK(crop)
  const x = crop.cx + (from.x - half) / before
  const y = crop.cy + (from.y - half) / before
  crop.z = within(zoom || 1, 1, AVC_ZMAX)
  const after = avcK(crop)
  const edge = shorter(crop) / crop.z / 2
  crop.cx = within(x - (to.x - half) / after, edge, crop.iw - edge)
  crop.cy = within(y - (to.y - half) / after, edge, crop.ih - edge)
}

export const avcZoomAt = (crop: Crop, at: Point, zoom: number): void => avcMoveZoom(crop, at, at, zoom)
export const avcPan = (crop: Crop, dx: number, dy: number): void => avcMoveZoom(crop, { x: 0, y: 0 }, { x: dx, y: dy }, crop.z)
