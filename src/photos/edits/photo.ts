/**
 * One photo and what was done to it. Every edit lives in the pixels of its working bitmap, upright and perhaps reduced, so
 * that preview, tile and sent picture show the same. Lists, edits and crops are replaced, never changed: history shares them,
 * and "edited" is a test of identity.
 */
import { avcFree, type ImageKind, type Surface } from '../../media/index.ts'
import { PE_MIN_CROP } from './limits.ts'

export interface Rect {
  x: number
  y: number
  w: number
  h: number
}
export type StrokeWidth = 'thin' | 'thick'
/** x0, y0, x1, y1 and so on. */
type Points = readonly number[]

export type EditOp =
  | { t: 'brush' | 'marker'; c: string; w: number; pts: Points }
  | { t: 'arrow'; c: string; w: number; x1: number; y1: number; x2: number; y2: number }
  | { t: 'pix'; w: number; pts: Points; rect?: undefined }
  | { t: 'pix'; rect: Rect; w?: undefined; pts?: undefined }
  | { t: 'fill'; x: number; y: number; w: number; h: number }
  | { t: 'text'; s: string; c: string; x: number; y: number; size: number }

export interface Snapshot {
  /** Degrees clockwise. */
  rot: 0 | 90 | 180 | 270
  crop: Rect | null
  ops: readonly EditOp[]
}

/** What covers the parts that are made unreadable: one sample for each block of the crop. */
export interface PixelLayer {
  canvas: Surface
  /** Pixels of the working bitmap that a block covers. */
  cw: number
  key: string
}

export interface PePhoto extends Snapshot {
  id: string
  /** Its bytes are read anew whenever they are needed. */
  file: File
  name: string
  kind: ImageKind
  /** It moves; only its first picture is edited. */
  anim: boolean
  /** As the camera noted it, and the decode applied it. */
  orient: number
  /** It can be cleaned without being drawn anew. */
  strippable: boolean
  srcW: number
  srcH: number
  /** The working bitmap, held while the photo is looked at or sent; its size, and that divided by the source's. */
  W: ImageBitmap | Surface | null
  w: number
  h: number
  scale: number
  hist: readonly Snapshot[]
  hi: number
  pix: PixelLayer | null
  thumb: Surface | null
  thumbState: 'pending' | 'ok' | 'err' | 'gone'
  err: PeErrorCode | ''
}

export type PeErrorCode = 'undecodable' | 'tooBig' | 'bakeFail' | 'verifyFail'
export class PeError extends Error {
  constructor(readonly code: PeErrorCode) {
    super(`pe:${code}`)
  }
}
export const peErr = (code: PeErrorCode): PeError => new PeError(code)

let pePid = 0

export function peNewPhoto(file: File): PePhoto {
  return {
    id: `pe${++pePid}`, file, name: file.name ?? '', kind: 'other', anim: false, orient: 1, strippable: false, srcW: 0, srcH: 0, W: null, w: 0,
    h: 0, scale: 1, rot: 0, crop: null, ops: [], hist: [], hi: 0, pix: null, thumb: null, thumbState: 'pending', err: '',
  }
}

const peCropIsFull = ({ crop, w, h }: PePhoto): boolean => !crop || (crop.x === 0 && crop.y === 0 && crop.w === w && crop.h === h)
export const peEdited = (p: PePhoto): boolean => p.ops.length > 0 || p.rot !== 0 || !peCropIsFull(p)

export const peL = (p: PePhoto): number => Math.max(p.w, p.h)

/** In pixels of the working bitmap, fixed when the stroke begins. */
export function peLineW(p: PePhoto, t: 'pix' | 'brush' | 'marker' | 'arrow', width: StrokeWidth): number {
  if (t === 'pix') return peL(p) / (width === 'thick' ? 14 : 40)
  return (t === 'marker' ? 1.6 : 1) * (peL(p) / (width === 'thick' ? 56 : 160))
}
export const peClampText = (p: PePhoto, size: number): number => Math.min(peL(p) / 4, Math.max(peL(p) / 60, size))

const MIMES: { [kind in ImageKind]?: string } = {
  jpeg: 'image/jpeg', png: 'image/png', webp: 'image/webp', gif: 'image/gif', bmp: 'image/bmp', ico: 'image/x-icon', heif: 'image/heic',
  tiff: 'image/tiff',
}
export const peMimeFor = (kind: ImageKind, file?: Blob | null): string => MIMES[kind] ?? file?.type ?? ''

/** Gives the memory of its bitmap and preview back at once. */
export function peRelease(p: PePhoto | null | undefined): void {
  if (!p) return
  freePicture(p.W)
  avcFree(p.pix?.canvas)
  Object.assign(p, { W: null, pix: null })
}

export function freePicture(picture: ImageBitmap | Surface | null): void {
  if (picture && 'close' in picture) picture.close()
  else avcFree(picture)
}

/** Whole pixels inside the bitmap, and never too small to press. */
export function peClampCrop({ w, h }: PePhoto, r: Rect): Rect {
  const fit = (start: number, length: number, side: number): [number, number] => {
    const at = Math.min(Math.max(0, Math.round(start)), Math.max(0, side - PE_MIN_CROP))
    return [at, Math.min(side - at, Math.max(PE_MIN_CROP, Math.round(length)))]
  }
  const [x, width] = fit(r.x, r.w, w)
  const [y, height] = fit(r.y, r.h, h)
  return { x, y, w: width, h: height }
}
