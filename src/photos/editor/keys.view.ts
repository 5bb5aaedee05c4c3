/** Keys of the open editor. It hears them before the rest of the client, and takes none that belongs to what lies above it. */
import { peClampCrop, type Rect } from '../edits/photo.ts'
import { pe } from '../edits/session.ts'
import { back } from './back.view.ts'
import { repaint } from './paint.view.ts'
import { changed, opened, screen } from './screen.ts'
import { send } from './send.view.ts'
import { unzoom, zoomBy } from './stage.view.ts'
import { select } from './strip.view.ts'
import { strokeByKeys } from './strokes.ts'
import { chosenText, deleteText, endGesture, finishTool, redo, rotate, setMode, undo } from './tools.view.ts'

const TOOLS = { Digit1: 'crop', Digit2: 'draw', Digit3: 'mask', Digit4: 'text' } as const
const ARROWS: Record<string, [x: number, y: number]> = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] }

/** A question or a call that lies over the editor. */
function isCovered(): boolean {
  const top = document.elementFromPoint(innerWidth / 2, innerHeight / 2)
  return !!top && !top.closest('#peHouse')
}

export function pressed(event: KeyboardEvent): void {
  if (!pe || isCovered() || !act(event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** True: it was taken. */
function act(event: KeyboardEvent): boolean {
  const { key, shiftKey } = event
  const isComposing = event.isComposing || event.keyCode === 229
  const isEnter = key === 'Enter' && !isComposing
  if (key === 'Escape') return !isComposing && did(back)
  if (key === 'Tab' || screen.sheet || pe!.busy) return false
  const focused = document.activeElement
  if (focused?.id === 'peTextIn') {
    if (isEnter && !shiftKey) return did(finishTool)
    return isEnter && (focused as HTMLTextAreaElement).value.split('\n').length >= 4
  }
  if (focused?.id === 'peCaption') return isEnter && !shiftKey && did(send)
  if (event.ctrlKey || event.metaKey) {
    if (event.code === 'KeyZ') return did(shiftKey ? redo : undo)
    return event.code === 'KeyY' && did(redo)
  }
  if (isEnter && screen.keyed) return did(endGesture)
  // Only where nothing is being edited: whoever is about to hide a face must not send it by the same key.
  if (key === 'Enter') return isEnter && !focused?.matches('#pe button') && did(pe!.mode === 'preview' ? send : finishTool)
  return !!opened() && onPhoto(event)
}

function onPhoto(event: KeyboardEvent): boolean {
  const { key, code, shiftKey, altKey } = event
  const { mode, cropLive, photos, cur } = pe!
  if (key === 'Delete' || key === 'Backspace') return screen.keyed ? did(dropKeyed) : !!chosenText() && did(deleteText)
  if ((mode === 'draw' || mode === 'mask') && ARROWS[key]) {
    return did(() => {
      strokeByKeys(opened()!, ARROWS[key]!, shiftKey ? 40 : 8, altKey)
      repaint()
    })
  }
  if (mode === 'crop' && cropLive) {
    if (code === 'KeyR' && !altKey) return did(rotate)
    if (ARROWS[key]) return did(() => nudge(cropLive, ARROWS[key]!, shiftKey ? 10 : 1, altKey))
  }
  if (mode === 'preview') {
    const way = ARROWS[key]?.[0]
    if (way && photos.length > 1) return did(() => select((cur + way + photos.length) % photos.length))
    if (code in TOOLS && !shiftKey && !altKey) return did(() => setMode(TOOLS[code as keyof typeof TOOLS]))
  }
  if (key === '+' || key === '=') return did(() => zoomBy(1.25))
  if (key === '-' || key === '_') return did(() => zoomBy(1 / 1.25))
  return key === '0' && did(unzoom)
}

function dropKeyed(): void {
  screen.keyed = null
  endGesture()
}

function nudge({ x, y, w, h }: Rect, [dx, dy]: [number, number], step: number, resizes: boolean): void {
  const [alongX, alongY] = [dx * step, dy * step]
  pe!.cropLive = peClampCrop(opened()!, resizes ? { x, y, w: w + alongX, h: h + alongY } : moved({ x, y, w, h }, alongX, alongY))
  changed.emit()
  repaint()
}

/** At the photo's edge it stops with its size unchanged. */
function moved({ x, y, w, h }: Rect, dx: number, dy: number): Rect {
  const p = opened()!
  return { x: Math.min(p.w - w, Math.max(0, x + dx)), y: Math.min(p.h - h, Math.max(0, y + dy)), w, h }
}

const did = (deed: () => unknown): true => {
  void deed()
  return true
}

export const listen = (): void => addEventListener('keydown', pressed, true)
export const stopListening = (): void => removeEventListener('keydown', pressed, true)
