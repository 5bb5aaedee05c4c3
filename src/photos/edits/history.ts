/** Each photo's own way back to how it was, a step at a time. Steps share their lists with the photo, so none costs a copy. */
import { signal } from '../../base/signal.ts'
import { PE_HIST } from './limits.ts'
import type { EditOp, PePhoto, Rect } from './photo.ts'
import { pe } from './session.ts'

/** The screen follows it: its picture, its buttons, the photo's tile. */
export const historyMoved = signal<PePhoto>()

export function peCommitOp(p: PePhoto, op: EditOp): void {
  p.ops = [...p.ops, op]
  pePush(p)
}

/** Ends what was undone. The untouched photo stays reachable, the oldest step above it goes. */
export function pePush(p: PePhoto | undefined): void {
  if (!p) return
  const { rot, crop, ops } = p
  const steps = [...p.hist.slice(0, p.hi + 1), { rot, crop, ops }]
  p.hist = steps.length > PE_HIST + 1 ? steps.filter((_, at) => at !== 1) : steps
  p.hi = p.hist.length - 1
  historyMoved.emit(p)
}

/** One step back. What isn't committed yet goes first, and costs no step. */
export function undoStep(p: PePhoto): boolean {
  const isLive = peLiveEdit(p)
  if (!p.W || (!isLive && p.hi === 0)) return false
  if (!isLive) p.hi--
  return restore(p)
}

export function redoStep(p: PePhoto): boolean {
  if (!p.W || p.hi >= p.hist.length - 1) return false
  p.hi++
  return restore(p)
}

function restore(p: PePhoto): boolean {
  Object.assign(p, p.hist[p.hi]!)
  historyMoved.emit(p)
  return true
}

export const canUndo = (p: PePhoto): boolean => !!p.W && (p.hi > 0 || peLiveEdit(p))
export const canRedo = (p: PePhoto): boolean => !!p.W && p.hi < p.hist.length - 1

/** A text being typed, a turn or a frame before "Done". */
function peLiveEdit(p: PePhoto): boolean {
  const step = p.hist[p.hi]
  return !!step && (p.ops !== step.ops || p.crop !== step.crop || p.rot !== step.rot || peCropLiveDiff(p))
}

function peCropLiveDiff({ crop }: PePhoto): boolean {
  const live = pe?.mode === 'crop' ? pe.cropLive : null
  return !!live && !!crop && (['x', 'y', 'w', 'h'] as const).some((side) => live[side] !== crop[side])
}

export const peSameOps = (a: readonly EditOp[] | undefined, b: readonly EditOp[] | undefined): boolean =>
  a === b || (!!a && !!b && a.length === b.length && a.every((op, i) => op === b[i]))

/** A drag from one corner to another, in whatever direction. */
export function peNormRect({ x1, y1, x2 = x1, y2 = y1 }: { x1: number; y1: number; x2?: number; y2?: number }): Rect {
  return { x: Math.min(x1, x2), y: Math.min(y1, y2), w: Math.abs(x2 - x1), h: Math.abs(y2 - y1) }
}
