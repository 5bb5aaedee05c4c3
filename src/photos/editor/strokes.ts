/** From a stroke in progress to an edit of the photo, whoever leads it: a finger, or the arrow keys. */
import { peCommitOp, peNormRect } from '../edits/history.ts'
import { PE_COLORS } from '../edits/limits.ts'
import { peLineW, type PePhoto } from '../edits/photo.ts'
import { pe } from '../edits/session.ts'
import { onPhoto, screen, type Gesture } from './screen.ts'

export type Stroke = Extract<Gesture, { kind: 'stroke' | 'arrow' | 'rect' }>
const ARROW_MIN = 8, FILL_MIN = 4

export const isStroke = (live: Gesture | null): live is Stroke => !!live && /^(stroke|arrow|rect)$/.test(live.kind)

/** From this point of the stage, which is that one of the photo. */
export function beginStroke(p: PePhoto, x: number, y: number, [px, py]: readonly [number, number]): Stroke {
  const { mode, tool } = pe!
  if (mode === 'mask' && tool.mask === 'fill') return { kind: 'rect', x1: px, y1: py }
  const t = mode === 'mask' ? 'pix' : tool.draw
  const w = peLineW(p, t, tool.width)
  const c = t === 'pix' ? '#fff' : PE_COLORS[tool.color[t]]!
  return t === 'arrow' ? { kind: 'arrow', c, w, x1: px, y1: py } : { kind: 'stroke', t, c, w, pts: [px, py], x, y }
}

export function keepStroke(p: PePhoto, live: Stroke): void {
  if (live.kind === 'stroke') {
    const { t, c, w, pts } = live
    // A press without a move leaves a dot.
    const all = pts.length === 2 ? [...pts, ...pts] : pts
    peCommitOp(p, t === 'pix' ? { t, w, pts: all } : { t, c, w, pts: all })
  } else if (live.kind === 'arrow') {
    const { c, w, x1, y1, x2, y2 } = live
    if (x2 !== undefined && y2 !== undefined && Math.hypot(x2 - x1, y2 - y1) >= ARROW_MIN) peCommitOp(p, { t: 'arrow', c, w, x1, y1, x2, y2 })
  } else {
    const box = peNormRect(live)
    if (box.w >= FILL_MIN && box.h >= FILL_MIN) peCommitOp(p, { t: 'fill', ...box })
  }
}

// ── Without a finger ─────────────────────────────────────────────────────────────────────────────────────────────

/** In pixels of the page. */
const LENGTH = 120, HEIGHT = 28

/** The first arrow lays a stroke across the middle; further ones move it, or its far end alone. */
export function strokeByKeys(p: PePhoto, [dx, dy]: readonly [number, number], step: number, pulls: boolean): void {
  const { middleX, middleY, dpr } = screen.view
  const isBox = pe!.mode === 'mask' && pe!.tool.mask === 'fill'
  const [w, h] = [(LENGTH / 2) * dpr, isBox ? (HEIGHT / 2) * dpr : 0]
  const before = screen.keyed ?? [middleX - w, middleY - h, middleX + w, middleY + h]
  const by = screen.keyed ? [dx * step * dpr, dy * step * dpr] : [0, 0]
  const [x1, y1, x2, y2] = before.map((value, i) => (pulls && i < 2 ? value : value + by[i % 2]!)) as [number, number, number, number]
  const live = beginStroke(p, x1, y1, onPhoto(p, x1, y1))
  const [px, py] = onPhoto(p, x2, y2)
  if (live.kind === 'stroke') live.pts.push(px, py)
  else Object.assign(live, { x2: px, y2: py })
  Object.assign(screen, { live, keyed: [x1, y1, x2, y2] })
}
