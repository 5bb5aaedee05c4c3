/** Where the texts on a photo lie. */
import { PE_FONT } from '../edits/limits.ts'
import type { EditOp, Rect } from '../edits/photo.ts'
import { pe } from '../edits/session.ts'
import { opened, screen, stageBox, viewMatrix } from './screen.ts'

export type TextOp = Extract<EditOp, { t: 'text' }>

let ruler: OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D | null = null

export function textBox({ s, x, y, size }: TextOp): Rect {
  ruler ??= typeof OffscreenCanvas === 'function' ? new OffscreenCanvas(1, 1).getContext('2d') : document.createElement('canvas').getContext('2d')
  ruler!.font = `700 ${size}px ${PE_FONT}`
  const lines = s.split('\n').slice(0, 4)
  const w = Math.max(size, ...lines.map((line) => ruler!.measureText(line || ' ').width))
  const h = lines.length * size * 1.2
  return { x: x - w / 2, y: y - h / 2, w, h }
}

/** The one that was set last lies on top. */
export function textAt(x: number, y: number): number {
  const p = opened()
  if (!p) return -1
  const M = viewMatrix(p)
  const slack = 10 * screen.view.dpr
  return p.ops.findLastIndex((op) => {
    if (op.t !== 'text') return false
    const { x0, y0, x1, y1 } = stageBox(textBox(op), M)
    return x >= x0 - slack && x <= x1 + slack && y >= y0 - slack && y <= y1 + slack
  })
}

/** The text that a finger moves or resizes: drawn above, so that the photo below needs no new frame. Or -1. */
export function liveText(): number {
  const { live } = screen
  const isHeld = (live?.kind === 'textDrag' && live.moved) || (live?.kind === 'pinch' && live.size0 > 0)
  return isHeld && pe?.mode === 'text' && opened()?.ops[pe.selText]?.t === 'text' ? pe.selText : -1
}
