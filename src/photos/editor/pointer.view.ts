/** Finger, pen, mouse and wheel on the stage: one works with the tool, two always move the view. */
import { now } from '../../base/time.ts'
import { el } from '../../kit/index.view.ts'
import { peClampText, type PePhoto } from '../edits/photo.ts'
import { pe } from '../edits/session.ts'
import { moveFrame, peCropHit, pullFrame } from './crop.ts'
import { repaint } from './paint.view.ts'
import { changed, onPhoto, onStage, opened, screen, viewMatrix, type Gesture, type Touch } from './screen.ts'
import { holdPan, moving, readCorner, toggleZoom, zoomAt } from './stage.view.ts'
import { beginStroke, isStroke, keepStroke } from './strokes.ts'
import { changeText, choose, chosenText, endGesture, finishText, placeText, showControls } from './tools.view.ts'
import { textAt } from './text-place.ts'

const STEP = 2, TEXT_SLOP = 4, PAN_SLOP = 6
const TAP_MS = 300, TAP_REACH = 24

const isBlocked = (): boolean => !pe || pe.busy || !!screen.sheet

export function pointerDown(event: PointerEvent): void {
  const p = opened()
  if (isBlocked() || !p || (event.pointerType === 'mouse' && event.button !== 0)) return
  const field = document.activeElement
  if (field instanceof HTMLElement && field.id === 'peCaption') field.blur()
  event.preventDefault()
  const stage = el('peStage')!
  try {
    stage.setPointerCapture(event.pointerId)
  } catch {
    // It was lifted already.
  }
  readCorner()
  screen.lastInput = now()
  // Some releases never come: a hand's first finger proves that its earlier ones are gone.
  const { pointerType: hand } = event
  if (event.isPrimary) for (const [id, touch] of screen.touches) if (touch.hand === hand) screen.touches.delete(id)
  if (!screen.touches.size && screen.live) endGesture()
  screen.touches.set(event.pointerId, { x: event.clientX, y: event.clientY, hand })
  if (screen.touches.size === 2) startPinch()
  else if (screen.touches.size === 1 && !screen.live) start(p, ...onStage(event))
  repaint()
}

function start(p: PePhoto, x: number, y: number): void {
  const [px, py] = onPhoto(p, x, y)
  const { mode } = pe!
  if (mode === 'draw' || mode === 'mask') {
    screen.live = beginStroke(p, x, y, [px, py])
    screen.isStroking = true
    return changed.emit()
  }
  const pan = (taps: boolean): Gesture => ({ kind: 'pan', x, y, tx: screen.view.tx, ty: screen.view.ty, moved: false, taps })
  if (mode === 'crop') {
    const hold = pe!.cropLive && peCropHit(pe!.cropLive, x, y, viewMatrix(p), screen.view.dpr)
    screen.live = !hold ? pan(false) : hold.kind === 'cropMove' ? { ...hold, x: px, y: py, from: pe!.cropLive! } : { ...hold, from: pe!.cropLive! }
    return
  }
  let at = mode === 'text' ? textAt(x, y) : -1
  if (at >= 0 && at !== pe!.selText) {
    // Which may renumber them.
    finishText()
    at = textAt(x, y)
    choose(at)
    changed.emit()
  }
  const text = at >= 0 ? chosenText() : undefined
  screen.live = text ? { kind: 'textDrag', x, y, textX: text.x, textY: text.y, moved: false } : pan(true)
}

function startPinch(): void {
  // A stroke under way was the first finger of this.
  endGesture()
  const { d, x, y } = between()
  screen.live = { kind: 'pinch', d0: d, z0: screen.view.zoom, x, y, size0: chosenText()?.size ?? 0 }
}

function between(): { d: number; x: number; y: number } {
  const [a, b] = [...screen.touches.values()] as [Touch, Touch]
  return { d: Math.max(1, Math.hypot(a.x - b.x, a.y - b.y)), x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
}

export function pointerMove(event: PointerEvent): void {
  if (!pe || !screen.touches.has(event.pointerId)) return
  screen.lastInput = now()
  screen.touches.set(event.pointerId, { x: event.clientX, y: event.clientY, hand: event.pointerType })
  const p = opened()
  const { live } = screen
  if (!p || !live || live.kind === 'dead') return
  if (live.kind === 'pinch') pinch(p, live)
  else if (live.kind === 'stroke') {
    // A screen draws less often than a finger reports: the points between keep the curve round.
    const all = event.getCoalescedEvents?.() ?? []
    for (const each of all.length ? all : [event]) extend(p, live, ...onStage(each))
  } else follow(p, live, ...onStage(event))
  repaint()
}

function extend(p: PePhoto, live: Extract<Gesture, { kind: 'stroke' }>, x: number, y: number): void {
  if (Math.hypot(x - live.x, y - live.y) < STEP * screen.view.dpr) return
  live.pts.push(...onPhoto(p, x, y))
  Object.assign(live, { x, y })
}

function pinch(p: PePhoto, live: Extract<Gesture, { kind: 'pinch' }>): void {
  if (screen.touches.size !== 2) return
  const { d, x, y } = between()
  if (live.size0) return changeText({ size: peClampText(p, (live.size0 * d) / live.d0) })
  const { view } = screen
  moving()
  zoomAt((live.z0 * d) / live.d0, ...onStage({ clientX: x, clientY: y }))
  view.tx += (x - live.x) * view.dpr
  view.ty += (y - live.y) * view.dpr
  Object.assign(live, { x, y })
  holdPan()
  repaint('base')
}

const within = (value: number, most: number): number => Math.min(most, Math.max(0, value))

function follow(p: PePhoto, live: Exclude<Gesture, { kind: 'pinch' | 'stroke' | 'dead' }>, x: number, y: number): void {
  const { view } = screen
  const [px, py] = onPhoto(p, x, y)
  switch (live.kind) {
    case 'arrow':
    case 'rect':
      Object.assign(live, { x2: px, y2: py })
      break
    case 'cropMove':
      pe!.cropLive = moveFrame(p, live.from, px - live.x, py - live.y)
      break
    case 'cropHandle':
      pe!.cropLive = pullFrame(p, live.from, live, px, py)
      break
    case 'textDrag': {
      live.moved ||= Math.hypot(x - live.x, y - live.y) >= TEXT_SLOP * view.dpr
      if (!live.moved) break
      const [fromX, fromY] = onPhoto(p, live.x, live.y)
      changeText({ x: within(live.textX + px - fromX, p.w), y: within(live.textY + py - fromY, p.h) })
      break
    }
    case 'pan':
      live.moved ||= Math.hypot(x - live.x, y - live.y) >= PAN_SLOP * view.dpr
      if (!live.moved || view.zoom <= 1) break
      moving()
      Object.assign(view, { tx: live.tx + x - live.x, ty: live.ty + y - live.y })
      holdPan()
      repaint('base')
      break
    default: live satisfies never
  }
}

export function pointerUp(event: PointerEvent): void {
  if (!pe || !screen.touches.delete(event.pointerId)) return
  const { live } = screen
  if (!live) return
  if (live.kind === 'pinch' || live.kind === 'dead') {
    if (screen.touches.size < 2) screen.live = screen.touches.size ? { kind: 'dead' } : null
    changed.emit()
    return repaint()
  }
  screen.live = null
  showControls()
  const p = opened()
  if (p) end(p, live, ...onStage(event))
  changed.emit()
  repaint()
}

function end(p: PePhoto, live: Exclude<Gesture, { kind: 'pinch' | 'dead' }>, x: number, y: number): void {
  if (isStroke(live)) keepStroke(p, live)
  else if (live.kind === 'pan' && live.taps && !live.moved) tap(p, x, y)
}

function tap(p: PePhoto, x: number, y: number): void {
  const before = screen.lastTap
  const at = now()
  screen.lastTap = { x, y, at }
  if (pe!.mode === 'text') {
    if (chosenText()) return finishText()
    const [px, py] = onPhoto(p, x, y)
    return placeText(within(px, p.w), within(py, p.h))
  }
  if (!before || at - before.at >= TAP_MS || Math.hypot(x - before.x, y - before.y) >= TAP_REACH * screen.view.dpr) return
  screen.lastTap = null
  toggleZoom(x, y)
}

/** A mouse's two taps count as one of these as well. */
export function doubleClick(event: MouseEvent): void {
  event.preventDefault()
  if (pe?.mode === 'preview' && opened() && now() - screen.lastToggle > 400) toggleZoom(...onStage(event))
}

export function wheel(event: WheelEvent): void {
  const p = opened()
  if (isBlocked() || !p) return
  event.preventDefault()
  readCorner()
  screen.lastInput = now()
  // Two fingers on a trackpad arrive as a wheel with this key.
  const factor = Math.exp(-event.deltaY * (event.ctrlKey ? 0.01 : 0.0018))
  const text = chosenText()
  if (text) return changeText({ size: peClampText(p, text.size * factor) })
  moving()
  zoomAt(screen.view.zoom * factor, ...onStage(event))
}
