/** What is drawn on top of a photo: strokes, arrows, texts. */
import type { Context } from '../../media/index.ts'
import type { Affine } from './geometry.ts'
import { PE_FONT } from './limits.ts'
import type { EditOp } from './photo.ts'

const HEAD_ANGLE = (28 * Math.PI) / 180
const MAX_LINES = 4

/** Smooth through all points; a single one is a dot. Colour, ends and transform are the caller's. */
export function peStrokePath(g: Context, pts: readonly number[], w: number): void {
  const n = pts.length / 2
  if (!n) return
  g.lineWidth = w
  g.beginPath()
  g.moveTo(pts[0]!, pts[1]!)
  for (let i = 1; i < n - 1; i++) {
    const [x, y, nextX, nextY] = pts.slice(2 * i, 2 * i + 4) as [number, number, number, number]
    g.quadraticCurveTo(x, y, (x + nextX) / 2, (y + nextY) / 2)
  }
  // Browsers leave out a line without length, and a press would mark nothing.
  const isDot = pts.every((at, i) => at === pts[i % 2])
  g.lineTo(pts.at(-2)! + (isDot ? w / 1000 : 0), pts.at(-1)!)
  g.stroke()
}

export function peDrawArrow(g: Context, { c, w, x1, y1, x2, y2 }: Extract<EditOp, { t: 'arrow' }>): void {
  const length = Math.hypot(x2 - x1, y2 - y1)
  if (length < 1e-6) return
  const [ux, uy] = [(x2 - x1) / length, (y2 - y1) / length]
  const head = 3.5 * w
  const [cos, sin] = [Math.cos(HEAD_ANGLE), Math.sin(HEAD_ANGLE)]
  Object.assign(g, { strokeStyle: c, fillStyle: c, lineWidth: w })
  g.beginPath()
  g.moveTo(x1, y1)
  // Ends under the head, or its round end would show at the tip.
  g.lineTo(x2 - ux * 0.6 * head * cos, y2 - uy * 0.6 * head * cos)
  g.stroke()
  g.beginPath()
  g.moveTo(x2, y2)
  for (const side of [sin, -sin]) g.lineTo(x2 - head * (ux * cos - uy * side), y2 - head * (ux * side + uy * cos))
  g.closePath()
  g.fill()
}

export function peDrawText(g: Context, { s, c, x, y, size }: Extract<EditOp, { t: 'text' }>): void {
  if (!s) return
  const lines = s.split('\n').slice(0, MAX_LINES)
  const step = 1.2 * size
  Object.assign(g, {
    font: `700 ${size}px ${PE_FONT}`, textAlign: 'center', textBaseline: 'middle', lineJoin: 'round', lineWidth: Math.max(1, size / 9),
    strokeStyle: 'rgba(0,0,0,.75)', fillStyle: c,
  })
  lines.forEach((line, i) => {
    const middle = y + (i - (lines.length - 1) / 2) * step
    g.strokeText(line, x, middle)
    g.fillText(line, x, middle)
  })
}

export function peDrawAnnotations(g: Context, ops: readonly EditOp[], M: Affine): void {
  g.setTransform(...M)
  Object.assign(g, { lineCap: 'round', lineJoin: 'round' })
  for (const op of ops) {
    g.globalAlpha = op.t === 'marker' ? 0.5 : 1
    if (op.t === 'brush' || op.t === 'marker') {
      g.strokeStyle = op.c
      peStrokePath(g, op.pts, op.w)
    } else if (op.t === 'arrow') peDrawArrow(g, op)
    else if (op.t === 'text') peDrawText(g, op)
  }
  g.globalAlpha = 1
  g.resetTransform()
}
