/** Fits the photo into what the controls leave free, zooms it about a point, and keeps it from being lost. */
import { now } from '../../base/time.ts'
import { el } from '../../kit/index.view.ts'
import { PE_ZMAX } from '../edits/limits.ts'
import { pe } from '../edits/session.ts'
import { layers, repaint, sizeLayers } from './paint.view.ts'
import { opened, screen, visible } from './screen.ts'

const MARGIN = 12
const STILL_MS = 150
const LEAST = 40

export function measure(): void {
  const stage = el('peStage')
  if (!pe || !stage) return
  const { view } = screen
  readCorner()
  const { width, height } = stage.getBoundingClientRect()
  const dpr = Math.min(2, devicePixelRatio || 1)
  const [sw, sh] = [width, height].map((length) => Math.max(1, Math.round(length * dpr))) as [number, number]
  if (sw === view.sw && sh === view.sh && dpr === view.dpr) return
  Object.assign(view, { sw, sh, dpr })
  sizeLayers(sw, sh)
  fit()
}

/** A keyboard may have moved the stage since. */
export function readCorner(): void {
  const { left, top } = el('peStage')!.getBoundingClientRect()
  Object.assign(screen.view, { left, top })
}

function insets(): { top: number; bottom: number; left: number; right: number } {
  const { dpr } = screen.view
  const stage = el('peStage')!.getBoundingClientRect()
  const strip = el('peStrip')?.getBoundingClientRect()
  const column = strip?.width && strip.height > strip.width ? Math.max(0, stage.right - strip.left) : 0
  const covered = (length = 0): number => (Math.max(0, length) + MARGIN) * dpr
  return {
    top: covered(el('peTop')!.getBoundingClientRect().bottom - stage.top),
    bottom: covered(stage.bottom - el('peBottom')!.getBoundingClientRect().top),
    left: covered(), right: covered(column),
  }
}

/** The whole of it, as large as it goes. */
export function fit(): void {
  const p = opened()
  const { view } = screen
  if (!p || !view.sw) return
  const { w, h } = visible(p)
  const [width, height] = p.rot % 180 ? [h, w] : [w, h]
  const { top, bottom, left, right } = insets()
  const freeW = Math.max(LEAST, view.sw - left - right)
  const freeH = Math.max(LEAST, view.sh - top - bottom)
  Object.assign(view, {
    fit: Math.min(freeW / width, freeH / height), middleX: left + freeW / 2, middleY: top + freeH / 2, zoom: 1, tx: 0, ty: 0,
  })
  repaint('base')
}

/** The middle of the stage always shows some of the photo; unzoomed, the photo lies in the middle. */
export function holdPan(): void {
  const p = opened()
  const { view } = screen
  if (!p) return
  const { w, h } = visible(p)
  const [width, height] = p.rot % 180 ? [h, w] : [w, h]
  const reach = (length: number): number => (length * view.fit * (view.zoom - 1)) / 2
  view.tx = Math.min(reach(width), Math.max(-reach(width), view.tx))
  view.ty = Math.min(reach(height), Math.max(-reach(height), view.ty))
}

const clampZoom = (zoom: number): number => Math.min(PE_ZMAX, Math.max(1, zoom))

/** The point stays where it is under the finger. */
export function zoomAt(zoom: number, x: number, y: number): void {
  const { view } = screen
  const next = clampZoom(Math.round(zoom * 1000) / 1000)
  if (next === view.zoom) return
  const r = next / view.zoom
  view.tx = x - (x - view.middleX - view.tx) * r - view.middleX
  view.ty = y - (y - view.middleY - view.ty) * r - view.middleY
  view.zoom = next
  holdPan()
  repaint('base')
}

export function zoomBy(factor: number): void {
  const { zoom, middleX, middleY, tx, ty } = screen.view
  zoomAt(zoom * factor, middleX + tx, middleY + ty)
}

export function unzoom(): void {
  screen.view.zoom = 1
  holdPan()
  repaint('base')
}

export function toggleZoom(x: number, y: number): void {
  screen.lastToggle = now()
  zoomAt(screen.view.zoom > 1 ? 1 : 2.5, x, y)
}

let stillTimer: ReturnType<typeof setTimeout> | undefined

/** Once the view rests, one frame at full quality follows. */
export function moving(): void {
  screen.isMoving = true
  clearTimeout(stillTimer)
  const session = pe
  stillTimer = setTimeout(() => {
    if (pe !== session) return
    screen.isMoving = false
    repaint('base')
  }, STILL_MS)
}

const TURN_MS = 200

/** The turned photo starts out as it lay before, and swings into place. */
export function swing(): void {
  const { middleX, middleY, tx, ty, dpr } = screen.view
  for (const layer of [layers.base, layers.live]) {
    layer.style.transformOrigin = `${(middleX + tx) / dpr}px ${(middleY + ty) / dpr}px`
    layer.animate({ rotate: ['-90deg', '0deg'] }, { duration: TURN_MS, easing: 'cubic-bezier(0.2, 0.9, 0.25, 1.06)' })
  }
}
