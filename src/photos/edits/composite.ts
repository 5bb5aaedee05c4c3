/** A photo with its edits: the picture within its crop, what is unreadable, what is black, then all marks on top. */
import { avcFree, avcResample, contextOf, surface, type Context, type Surface } from '../../media/index.ts'
import { cropOf, peAffine, peApplyM, peBlockOut, peMOut, peOutDims, type Affine } from './geometry.ts'
import { PE_SD_DIM, PE_THUMB } from './limits.ts'
import { peDrawAnnotations } from './marks.ts'
import type { PePhoto } from './photo.ts'
import { peBuildMask, peGridAnchor, pePixBox, pePixelateExact, pePixelatePreview, pePixLayer } from './pixelate.ts'

/** The working bitmap in another size, to draw from. */
export interface PhotoSource {
  W: ImageBitmap | Surface
  Wk: number
}
export type Pixelation = { pix: 'exact'; long: number } | ({ pix: 'preview'; Q?: { dim: number } } & Partial<PhotoSource>)

function peDrawPhotoLayer(g: Context, p: PePhoto, M: Affine, o: Pixelation): void {
  const { width, height } = g.canvas
  const { W, Wk: k } = o.pix === 'preview' && o.W ? { W: o.W, Wk: o.Wk ?? 1 } : { W: p.W!, Wk: 1 }
  const crop = cropOf(p)
  const s = Math.hypot(M[0], M[1])
  const [x, y, w, h] = [crop.x * k, crop.y * k, crop.w * k, crop.h * k]
  g.imageSmoothingQuality = 'high'
  if (s <= 0.5) {
    // One large step down would leave only some of the pixels.
    const side = (length: number): number => Math.max(1, Math.round(length * s))
    const base = avcResample(W, x, y, w, h, side(crop.w), side(crop.h))
    const middle = peApplyM(M, crop.x + crop.w / 2, crop.y + crop.h / 2)
    g.setTransform(...peAffine({ x: 0, y: 0, w: base.width, h: base.height }, p.rot, 1, ...middle))
    g.drawImage(base, 0, 0)
    avcFree(base)
  } else {
    g.setTransform(M[0] / k, M[1] / k, M[2] / k, M[3] / k, M[4], M[5])
    g.drawImage(W, x, y, w, h, x, y, w, h)
  }
  g.resetTransform()

  if (p.ops.some(({ t }) => t === 'pix')) {
    const mask = peBuildMask(p.ops, M, width, height)
    const blocks = pePixLayer(p, o.pix === 'exact' ? { dim: o.long } : o.Q ?? { dim: PE_SD_DIM })
    if (o.pix === 'exact') {
      const B = peBlockOut(o.long)
      const anchor = peGridAnchor(M, p, width, height)
      const box = pePixBox(p.ops, M, B, anchor, width, height)
      if (box) pePixelateExact(g, blocks, p.rot % 180 !== 0, mask, B, anchor, width, height, box)
    } else pePixelatePreview(g, p, M, mask, blocks)
    avcFree(mask)
  }
  g.setTransform(...M)
  g.fillStyle = '#000'
  for (const op of p.ops) if (op.t === 'fill') g.fillRect(op.x, op.y, op.w, op.h)
  g.resetTransform()
}

/** A new surface with all of it, on white where the photo lets the ground through. */
export function peComposite(
  p: PePhoto, Q: { dim: number }, exact: boolean, previewQ?: { dim: number }, src?: PhotoSource,
): { canvas: Surface; outW: number; outH: number } {
  const { outW, outH, long } = peOutDims(p, Q)
  const M = peMOut(p, Q)
  const canvas = surface(outW, outH)
  try {
    const g = contextOf(canvas, exact)
    g.fillStyle = '#fff'
    g.fillRect(0, 0, outW, outH)
    peDrawPhotoLayer(g, p, M, exact ? { pix: 'exact', long } : { pix: 'preview', Q: previewQ, ...src })
    peDrawAnnotations(g, p.ops, M)
    return { canvas, outW, outH }
  } catch (error) {
    avcFree(canvas)
    throw error
  }
}

/** `display` is the screen's smaller copy of the working bitmap, when it has one. */
export function peThumbFrom(p: PePhoto, Q: { dim: number }, display?: PhotoSource & { from: PePhoto['W'] }): Surface | undefined {
  if (!p.W) return undefined
  const small = { dim: PE_THUMB }
  const serves = display?.from === p.W && display.Wk >= peOutDims(p, small).s
  return peComposite(p, small, false, Q, serves ? display : undefined).canvas
}
