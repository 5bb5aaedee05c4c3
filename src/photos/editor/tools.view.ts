/** The tools of the editor: what each begins, what it leaves behind as one step, and the way back. */
import { el, isStill } from '../../kit/index.view.ts'
import { cropOf } from '../edits/geometry.ts'
import { pePush, peSameOps, redoStep, undoStep } from '../edits/history.ts'
import { PE_COLORS, PE_Q, PE_TEXT_MAX } from '../edits/limits.ts'
import { peClampCrop, peClampText, peL, type PePhoto, type StrokeWidth } from '../edits/photo.ts'
import { pePixLayer } from '../edits/pixelate.ts'
import { pe, type DrawTool } from '../edits/session.ts'
import { paintNow, repaint } from './paint.view.ts'
import { changed, opened, screen, type Mode } from './screen.ts'
import { fit, swing } from './stage.view.ts'
import { isStroke, keepStroke } from './strokes.ts'
import { liveText, type TextOp } from './text-place.ts'

const textField = () => el<HTMLTextAreaElement>('peTextIn')
/** Where keys go when no field has them. */
export const focusEditor = (): void => el('pe')?.focus({ preventScroll: true })

export function setMode(mode: Mode): void {
  const p = opened()
  if (!pe || !p || pe.busy || pe.mode === mode) return
  finishTool()
  if (mode === 'preview') return
  enter(mode, p)
  focusTool(mode === 'text' ? '#peTextIn' : 'button')
  screen.byKeys = !!el('peTools')?.querySelector('button:focus-visible')
  if (!screen.byKeys) return
  changed.emit()
  // The note takes room from the photo.
  fit()
}

/** The pressed control gave its place to others, and keys would go nowhere. */
const focusTool = (which: string): void => el('peTools')?.querySelector<HTMLElement>(which)?.focus({ preventScroll: true })

function enter(mode: Mode, p: PePhoto | undefined): void {
  pe!.mode = mode
  pe!.cropLive = mode === 'crop' && p ? { ...cropOf(p) } : null
  choose(-1)
  changed.emit()
  fit()
  // Made from the whole photo: the first stroke must not wait for it.
  if (mode === 'mask' && p) setTimeout(() => opened() === p && pePixLayer(p, PE_Q[pe!.quality]))
}

/** The frame, the turns or the text become one step; strokes are steps already. */
export function finishTool(): void {
  if (!pe || pe.mode === 'preview') return
  endGesture()
  const p = opened()
  if (p && pe.mode === 'crop' && pe.cropLive) keepFrame(p)
  if (pe.mode === 'text') finishText()
  const { mode } = pe
  const hadFocus = el('peTools')?.contains(document.activeElement)
  enter('preview', p)
  if (hadFocus) focusTool(`[data-tool=${mode}]`)
}

function keepFrame(p: PePhoto): void {
  const frame = peClampCrop(p, pe!.cropLive!)
  pe!.cropLive = null
  const before = cropOf(p)
  if ((['x', 'y', 'w', 'h'] as const).some((side) => frame[side] !== before[side])) p.crop = frame
  const step = p.hist[p.hi]
  if (step && (p.crop !== step.crop || p.rot !== step.rot)) pePush(p)
}

/** What a finger had not finished is dropped. A stroke that keys led lies where it was wanted, and stays. */
export function endGesture(): void {
  if (!pe) return
  const { live, keyed } = screen
  const p = opened()
  Object.assign(screen, { live: null, keyed: null })
  if (keyed && p && isStroke(live)) keepStroke(p, live)
  showControls()
  repaint()
}

const CONTROLS_MS = 250

/** They slide away under a stroke, and come back shortly after the last one. */
export function showControls(): void {
  setTimeout(() => {
    if (!screen.isStroking || isStroke(screen.live)) return
    screen.isStroking = false
    changed.emit()
  }, CONTROLS_MS)
}

// ── Back and forth ───────────────────────────────────────────────────────────────────────────────────────────────

export const undo = (): void => go(undoStep)
export const redo = (): void => go(redoStep)

function go(step: (p: PePhoto) => boolean): void {
  const p = opened()
  if (!pe || !p || pe.busy) return
  const { rot, crop } = p
  endGesture()
  if (!step(p)) return
  if (pe.mode === 'crop') pe.cropLive = { ...cropOf(p) }
  choose(-1)
  changed.emit()
  // A step that only drew something keeps the place that the person looks at.
  if (rot !== p.rot || crop !== p.crop || pe.mode === 'crop') fit()
}

// ── Frame ────────────────────────────────────────────────────────────────────────────────────────────────────────

export function resetFrame(): void {
  const p = opened()
  if (pe?.mode !== 'crop' || !p) return
  endGesture()
  pe.cropLive = { x: 0, y: 0, w: p.w, h: p.h }
  changed.emit()
}

export function rotate(): void {
  const p = opened()
  if (pe?.mode !== 'crop' || pe.busy || !p) return
  endGesture()
  p.rot = ((p.rot + 90) % 360) as PePhoto['rot']
  fit()
  paintNow()
  changed.emit()
  if (!isStill()) swing()
}

// ── Settings of the tools ────────────────────────────────────────────────────────────────────────────────────────

export function setSub(tool: DrawTool | 'pixel' | 'fill'): void {
  if (!pe) return
  endGesture()
  if (tool === 'pixel' || tool === 'fill') pe.tool.mask = tool
  else pe.tool.draw = tool
  changed.emit()
}

export function setWidth(width: StrokeWidth): void {
  if (!pe) return
  pe.tool.width = width
  changed.emit()
}

/** Each tool remembers its own; a chosen text takes it at once. */
export function setColor(color: number): void {
  if (!pe) return
  pe.tool.color[pe.mode === 'text' ? 'text' : pe.tool.draw] = color
  if (pe.mode === 'text') changeText({ c: PE_COLORS[color]! })
  changed.emit()
}

// ── Text ─────────────────────────────────────────────────────────────────────────────────────────────────────────

const MAX_LINES = 4

export const chosenText = (): TextOp | undefined => {
  const op = pe?.mode === 'text' ? opened()?.ops[pe.selText] : undefined
  return op?.t === 'text' ? op : undefined
}

export function choose(at: number): void {
  if (!pe) return
  pe.selText = at
  const field = textField()
  if (field) field.value = chosenText()?.s ?? ''
}

export function placeText(x: number, y: number, s = ''): void {
  const p = opened()
  if (!pe || !p) return
  finishText()
  p.ops = [...p.ops, { t: 'text', s, c: PE_COLORS[pe.tool.color.text]!, x, y, size: peClampText(p, peL(p) / 18) }]
  choose(p.ops.length - 1)
  textField()?.focus({ preventScroll: true })
  changed.emit()
  repaint('base')
}

/** Words that are typed with no text chosen begin one in the middle. */
export function typeText(): void {
  const p = opened()
  const field = textField()
  if (!p || !field || pe?.mode !== 'text') return
  const lines = field.value.split('\n')
  if (lines.length > MAX_LINES) field.value = lines.slice(0, MAX_LINES).join('\n')
  const s = field.value.slice(0, PE_TEXT_MAX)
  if (chosenText()) return changeText({ s })
  if (!s.trim()) return
  const { x, y, w, h } = cropOf(p)
  placeText(x + w / 2, y + h / 2, s)
}

/** No step yet: that is for the end of the edit. */
export function changeText(patch: Partial<Omit<TextOp, 't'>>): void {
  const p = opened()
  const text = chosenText()
  if (!p || !text) return
  p.ops = p.ops.map((op) => (op === text ? { ...text, ...patch } : op))
  if (liveText() < 0) {
    changed.emit()
    repaint('base')
  } else repaint()
}

/** One step for all that was done to it; none when that comes to nothing. An empty text goes. */
export function finishText(remove = false): void {
  const p = opened()
  const text = chosenText()
  choose(-1)
  if (!p || !text) return
  if (remove || !text.s.trim()) p.ops = p.ops.filter((op) => op !== text)
  const before = p.hist[p.hi]?.ops
  if (before && peSameOps(p.ops, before)) p.ops = before
  else pePush(p)
  changed.emit()
  repaint('base')
}

export function deleteText(): void {
  if (!chosenText()) return
  finishText(true)
  focusEditor()
}
