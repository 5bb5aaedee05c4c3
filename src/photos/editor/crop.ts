/** Where a finger takes hold of the frame, and how the frame follows it. In pixels of the photo, whichever way it is turned. */
import { peApplyM, peInvertM, type Affine } from '../edits/geometry.ts'
import { PE_MIN_CROP } from '../edits/limits.ts'
import type { Rect } from '../edits/photo.ts'
import { stageBox } from './screen.ts'

export type Hold = { kind: 'cropMove' } | { kind: 'cropHandle'; cx?: 0 | 1; cy?: 0 | 1 }

const CORNER = 22, EDGE = 16

/** `d`: device pixels in one of the page. Nothing where the finger is beside the frame. */
export function peCropHit(frame: Rect, x: number, y: number, M: Affine, d: number): Hold | undefined {
  const { x0, y0, x1, y1 } = stageBox(frame, M)
  const back = peInvertM(M)
  /** The sides of the frame that meet at, or run through, a point of the stage. */
  const sides = (atX: number, atY: number): { cx: 0 | 1; cy: 0 | 1 } => {
    const [px, py] = peApplyM(back, atX, atY)
    return { cx: px < frame.x + frame.w / 2 ? 0 : 1, cy: py < frame.y + frame.h / 2 ? 0 : 1 }
  }
  for (const [cornerX, cornerY] of [[x0, y0], [x1, y0], [x0, y1], [x1, y1]] as const) {
    if (Math.hypot(x - cornerX, y - cornerY) <= CORNER * d) return { kind: 'cropHandle', ...sides(cornerX, cornerY) }
  }
  const slack = EDGE * d
  const [withinX, withinY] = [x >= x0 - slack && x <= x1 + slack, y >= y0 - slack && y <= y1 + slack]
  // On a photo that lies on its side, the frame's upper edge on the stage is one of its left or right sides.
  const isTurned = Math.abs(M[0]) < Math.abs(M[1])
  for (const edge of [y0, y1]) {
    if (!withinX || Math.abs(y - edge) > slack) continue
    const { cx, cy } = sides((x0 + x1) / 2, edge)
    return { kind: 'cropHandle', ...(isTurned ? { cx } : { cy }) }
  }
  for (const edge of [x0, x1]) {
    if (!withinY || Math.abs(x - edge) > slack) continue
    const { cx, cy } = sides(edge, (y0 + y1) / 2)
    return { kind: 'cropHandle', ...(isTurned ? { cy } : { cx }) }
  }
  return x > x0 && x < x1 && y > y0 && y < y1 ? { kind: 'cropMove' } : undefined
}

const between = (low: number, value: number, high: number): number => Math.min(high, Math.max(low, value))

export function moveFrame({ w, h }: { w: number; h: number }, from: Rect, dx: number, dy: number): Rect {
  return { ...from, x: Math.round(between(0, from.x + dx, w - from.w)), y: Math.round(between(0, from.y + dy, h - from.h)) }
}

/** The held sides follow the point, and never pass the opposite ones. */
export function pullFrame(photo: { w: number; h: number }, from: Rect, { cx, cy }: { cx?: 0 | 1; cy?: 0 | 1 }, x: number, y: number): Rect {
  const pull = (start: number, length: number, side: 0 | 1 | undefined, at: number, whole: number): [number, number] => {
    const least = Math.min(PE_MIN_CROP, whole)
    let [low, high] = [start, start + length]
    if (side === 0) low = between(0, at, high - least)
    if (side === 1) high = between(low + least, at, whole)
    return [Math.round(low), Math.round(high) - Math.round(low)]
  }
  const [left, width] = pull(from.x, from.w, cx, x, photo.w)
  const [top, height] = pull(from.y, from.h, cy, y, photo.h)
  return { x: left, y: top, w: width, h: height }
}
