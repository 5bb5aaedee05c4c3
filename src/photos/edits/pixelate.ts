/**
 * Makes parts of a photo unreadable. Every block of a fixed grid that a stroke touches is painted over with one tone of the
 * whole photo, a little lighter or darker by chance. Nothing of a block itself goes into it: from blocks that only blur what
 * lies under them, whoever knows the font finds the digits by trying all.
 */
import { avcFree, avcResample, contextOf, surface, type Context, type Surface } from '../../media/index.ts'
import { cropOf, peApplyM, peBlockOut, peOutDims, type Affine } from './geometry.ts'
import { peStrokePath } from './marks.ts'
import type { EditOp, PePhoto, PixelLayer, Rect } from './photo.ts'

/** Where the crop's first corner lies in the output, and the way in which blocks grow from it. */
export interface GridAnchor {
  ax: number
  ay: number
  dx: 1 | -1
  dy: 1 | -1
}
type PixOp = Extract<EditOp, { t: 'pix' }>
const pixOps = (ops: readonly EditOp[]): PixOp[] => ops.filter((op) => op.t === 'pix')

export function peGridAnchor(M: Affine, p: PePhoto, outW: number, outH: number): GridAnchor {
  const { x, y } = cropOf(p)
  const [ax, ay] = peApplyM(M, x, y).map(Math.round) as [number, number]
  return { ax, ay, dx: ax < outW / 2 ? 1 : -1, dy: ay < outH / 2 ? 1 : -1 }
}

/** All that is to be unreadable, opaque on nothing. `into` is cleared and used again. */
export function peBuildMask(ops: readonly EditOp[], M: Affine, w: number, h: number, into?: Surface): Surface {
  const mask = into ?? surface(w, h)
  const g = contextOf(mask, true)
  if (into) g.clearRect(0, 0, w, h)
  g.setTransform(...M)
  Object.assign(g, { fillStyle: '#fff', strokeStyle: '#fff', lineCap: 'round', lineJoin: 'round' })
  for (const { rect, pts, w: width } of pixOps(ops)) {
    if (rect) g.fillRect(rect.x, rect.y, rect.w, rect.h)
    else peStrokePath(g, pts, width)
  }
  g.resetTransform()
  return mask
}

/** The part of the output that the mask can reach, in whole blocks; nothing when there is none. */
export function pePixBox(ops: readonly EditOp[], M: Affine, B: number, an: GridAnchor, outW: number, outH: number): Rect | undefined {
  const xs: number[] = []
  const ys: number[] = []
  for (const op of pixOps(ops)) {
    const bounds = boundsOf(op)
    if (!bounds) continue
    if (!bounds.every(Number.isFinite)) return { x: 0, y: 0, w: outW, h: outH }
    const [x0, y0, x1, y1] = bounds
    for (const corner of [[x0, y0], [x1, y0], [x0, y1], [x1, y1]] as const) {
      const [x, y] = peApplyM(M, ...corner)
      xs.push(x)
      ys.push(y)
    }
  }
  if (!xs.length) return undefined
  const [x, right] = snapped(Math.min(...xs), Math.max(...xs), an.ax, B, outW)
  const [y, bottom] = snapped(Math.min(...ys), Math.max(...ys), an.ay, B, outH)
  return right > x && bottom > y ? { x, y, w: right - x, h: bottom - y } : undefined
}

function boundsOf({ rect, pts, w }: PixOp): [x0: number, y0: number, x1: number, y1: number] | undefined {
  if (rect) return [rect.x, rect.y, rect.x + rect.w, rect.y + rect.h]
  if (!pts.length) return undefined
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity]
  for (let i = 0; i < pts.length; i += 2) {
    ;[x0, x1] = [Math.min(x0, pts[i]!), Math.max(x1, pts[i]!)]
    ;[y0, y1] = [Math.min(y0, pts[i + 1]!), Math.max(y1, pts[i + 1]!)]
  }
  return [x0 - w / 2, y0 - w / 2, x1 + w / 2, y1 + w / 2]
}

/** Out to the lines of the grid, with room for the soft edge of the mask. */
function snapped(from: number, to: number, anchor: number, B: number, length: number): [number, number] {
  const low = anchor + Math.floor((from - 4 - anchor) / B) * B
  const high = anchor + Math.ceil((to + 4 - anchor) / B) * B
  return [Math.max(0, low), Math.min(length, high)]
}

/** Paints whole blocks of the layer, wherever the mask touches them. `turned`: the photo lies on its side. */
export function pePixelateExact(
  g: Context, pix: PixelLayer, turned: boolean, mask: Surface, B: number, an: GridAnchor, outW: number, outH: number, bb: Rect,
): void {
  const touched = contextOf(mask, true).getImageData(bb.x, bb.y, bb.w, bb.h).data
  const steps = (length: number): number => Math.ceil(length / B) + 1
  const start = (anchor: number, way: 1 | -1, i: number): number => (way > 0 ? anchor + i * B : anchor - (i + 1) * B)
  const sample = (i: number, length: number): number => Math.min(i, length - 1)
  g.resetTransform()
  g.imageSmoothingEnabled = false
  for (let j = 0; j < steps(outH); j++) {
    const y = start(an.ay, an.dy, j)
    const [top, bottom] = [Math.max(y, bb.y) - bb.y, Math.min(y + B, bb.y + bb.h) - bb.y]
    for (let i = 0; i < steps(outW) && bottom > top; i++) {
      const x = start(an.ax, an.dx, i)
      const [left, right] = [Math.max(x, bb.x) - bb.x, Math.min(x + B, bb.x + bb.w) - bb.x]
      if (right <= left || !isTouched(touched, bb.w, left, top, right, bottom)) continue
      const [column, row] = turned ? [j, i] : [i, j]
      g.drawImage(
        pix.canvas, sample(column, pix.canvas.width), sample(row, pix.canvas.height), 1, 1, bb.x + left, bb.y + top, right - left, bottom - top,
      )
    }
  }
  g.imageSmoothingEnabled = true
}

function isTouched(mask: Uint8ClampedArray, width: number, left: number, top: number, right: number, bottom: number): boolean {
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) if (mask[4 * (y * width + x) + 3]) return true
  }
  return false
}

/** The blocks, for the screen, the tile and the sent picture alike. Made again when crop or quality change. */
export function pePixLayer(p: PePhoto, Q: { dim: number }): PixelLayer {
  const { s, long } = peOutDims(p, Q)
  const crop = cropOf(p)
  const cw = peBlockOut(long) / s
  const key = [cw, crop.x, crop.y, crop.w, crop.h].join()
  if (p.pix?.key === key) return p.pix
  avcFree(p.pix?.canvas)
  const samples = (length: number): number => Math.max(1, Math.ceil(length / cw))
  const canvas = surface(samples(crop.w), samples(crop.h))
  const blocks = new ImageData(canvas.width, canvas.height)
  mosaic(blocks.data, toneOf(p.W!, crop))
  contextOf(canvas).putImageData(blocks, 0, 0)
  p.pix = { canvas, cw, key }
  return p.pix
}

/** The steps are so coarse that no detail of the photo moves the tone. */
const TONE_STEP = 16
const SHADES = 48

function toneOf(photo: NonNullable<PePhoto['W']>, { x, y, w, h }: Rect): number[] {
  const one = avcResample(photo, x, y, w, h, 1, 1)
  const pixel = contextOf(one).getImageData(0, 0, 1, 1).data
  avcFree(one)
  // A photo that lets the ground through leaves on white.
  const cover = pixel[3]! / 255
  return [...pixel.subarray(0, 3)].map((value) => Math.round((value * cover + 255 * (1 - cover)) / TONE_STEP) * TONE_STEP)
}

function mosaic(pixels: Uint8ClampedArray, tone: readonly number[]): void {
  for (let at = 0; at < pixels.length; at += 4) {
    const shade = Math.round((Math.random() - 0.5) * SHADES)
    pixels.set([...tone.map((value) => value + shade), 255], at)
  }
}

/** `into` is a surface of the size of `g` that is used again. */
export function pePixelatePreview(g: Context, p: PePhoto, M: Affine, mask: Surface, pix: PixelLayer, into?: Surface): void {
  const { width, height } = g.canvas
  const scratch = into ?? surface(width, height)
  const pen = contextOf(scratch)
  if (into) pen.clearRect(0, 0, width, height)
  const crop = cropOf(p)
  pen.setTransform(...M)
  pen.imageSmoothingEnabled = false
  pen.drawImage(pix.canvas, 0, 0, crop.w / pix.cw, crop.h / pix.cw, crop.x, crop.y, crop.w, crop.h)
  pen.resetTransform()
  pen.globalCompositeOperation = 'destination-in'
  pen.drawImage(mask, 0, 0)
  pen.globalCompositeOperation = 'source-over'
  g.drawImage(scratch, 0, 0)
  if (!into) avcFree(scratch)
}
