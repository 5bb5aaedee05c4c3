/** What the open editor knows beside its session: how the photo lies on the stage, and the gesture in progress. */
import { signal } from '../../base/signal.ts'
import type { Batch } from '../batch.ts'
import { cropOf, peAffine, peApplyM, peInvertM, type Affine } from '../edits/geometry.ts'
import type { PePhoto, Rect } from '../edits/photo.ts'
import { pe, type PeState } from '../edits/session.ts'

export type Mode = PeState['mode']

export type Gesture =
  /** `size0`: of the chosen text, which grows instead of the view. */
  | { kind: 'pinch'; d0: number; z0: number; x: number; y: number; size0: number }
  | { kind: 'pan'; x: number; y: number; tx: number; ty: number; moved: boolean; taps: boolean }
  | { kind: 'stroke'; t: 'brush' | 'marker' | 'pix'; c: string; w: number; pts: number[]; x: number; y: number }
  | { kind: 'arrow'; c: string; w: number; x1: number; y1: number; x2?: number; y2?: number }
  | { kind: 'rect'; x1: number; y1: number; x2?: number; y2?: number }
  | { kind: 'cropMove'; x: number; y: number; from: Rect }
  | { kind: 'cropHandle'; cx?: 0 | 1; cy?: 0 | 1; from: Rect }
  | { kind: 'textDrag'; x: number; y: number; textX: number; textY: number; moved: boolean }
  /** The finger that stays after a pinch. */
  | { kind: 'dead' }

export interface Touch {
  x: number
  y: number
  /** Finger, pen or mouse. */
  hand: string
}

const fresh = () => ({
  /** In pixels of the device: the stage, the middle of what its controls leave free, and where the photo lies around it. */
  view: { sw: 0, sh: 0, dpr: 1, left: 0, top: 0, middleX: 0, middleY: 0, fit: 1, zoom: 1, tx: 0, ty: 0 },
  live: null as Gesture | null,
  /** Both ends on the stage of a stroke that keys lead. */
  keyed: null as readonly number[] | null,
  /** The tool was chosen by a key: it says which ones it has. */
  byKeys: false,
  touches: new Map<number, Touch>(),
  lastTap: null as { x: number; y: number; at: number } | null,
  lastToggle: 0,
  lastInput: 0,
  /** Drawn more cheaply until shortly after the last move. */
  isMoving: false,
  baseDirty: true,
  /** The text that the lower layer was last drawn without, or -1. */
  baseText: -1,
  loading: null as Promise<boolean> | null,
  isStroking: false,
  sheet: null as 'more' | 'discard' | null,
  note: '',
  batch: null as Batch | null,
})
export const screen = fresh()
export const resetScreen = (batch: Batch): void => void Object.assign(screen, fresh(), { batch })

/** Something that a control shows has changed. */
export const changed = signal()

export const current = (): PePhoto | undefined => pe?.photos[pe.cur]
/** The photo on the stage, when it can be worked on. */
export const opened = (): PePhoto | undefined => {
  const p = current()
  return p?.W ? p : undefined
}

/** While its frame is chosen the whole photo is there to choose from. */
export const visible = (p: PePhoto): Rect => (pe?.mode === 'crop' ? { x: 0, y: 0, w: p.w, h: p.h } : cropOf(p))

export function viewMatrix(p: PePhoto): Affine {
  const { middleX, middleY, fit, zoom, tx, ty } = screen.view
  return peAffine(visible(p), p.rot, fit * zoom, middleX + tx, middleY + ty)
}

export function onStage({ clientX, clientY }: { clientX: number; clientY: number }): [x: number, y: number] {
  const { left, top, dpr } = screen.view
  return [(clientX - left) * dpr, (clientY - top) * dpr]
}
export const onPhoto = (p: PePhoto, x: number, y: number): [x: number, y: number] => peApplyM(peInvertM(viewMatrix(p)), x, y)

export interface Box {
  x0: number
  y0: number
  x1: number
  y1: number
}

/** Exact, since photos turn by right angles alone. */
export function stageBox({ x, y, w, h }: Rect, M: Affine): Box {
  const [ax, ay] = peApplyM(M, x, y)
  const [bx, by] = peApplyM(M, x + w, y + h)
  return { x0: Math.min(ax, bx), y0: Math.min(ay, by), x1: Math.max(ax, bx), y1: Math.max(ay, by) }
}
