/** One finger on a picture that is not enlarged: sideways it turns the page, downwards it puts the viewer away. */
import { _lbShow } from './paging.view.ts'
import { _lb, type Lightbox } from './state.view.ts'

const LOCK_PX = 8
const DISMISS_PX = 90
const DISMISS_DRIFT = 80
const PAGE_PX = 80
const PAGE_DRIFT = 60
const FLING_MS = 220
/** How dark the surround is at rest. */
const REST = 0.94

export function wireTouch(viewer: Lightbox, close: () => void): void {
  const { root, stage } = viewer
  let start: { x: number; y: number } | undefined
  let axis: 'down' | 'side' | undefined
  /** The click that trails a swipe belongs to it. */
  let swallow = false

  const dragged = (): HTMLElement => (viewer.vOn && viewer.vWrap) || viewer.img
  const surround = (opacity: number): void => root.style.setProperty('--dark', String(opacity))
  const rest = (): void => {
    start = axis = undefined
    root.classList.remove('dragging')
    if (viewer.zoom === 1) dragged().style.transform = ''
    surround(REST)
  }

  stage.addEventListener('touchstart', ({ touches, target }) => {
    const [touch, second] = touches
    if (second || viewer.zoom > 1) return rest()
    if (touch && !(target as Element).closest('.vbar')) start = { x: touch.clientX, y: touch.clientY }
  }, { passive: true })
  stage.addEventListener('touchmove', ({ touches: [touch, second] }) => {
    if (!start || !touch) return
    if (second || viewer.zoom > 1) return rest()
    const dx = touch.clientX - start.x
    const dy = touch.clientY - start.y
    if (!axis && Math.max(Math.abs(dx), Math.abs(dy)) > LOCK_PX) axis = dy > Math.abs(dx) ? 'down' : 'side'
    if (axis !== 'down') return
    const down = Math.max(dy, 0)
    root.classList.add('dragging')
    dragged().style.transform = `translate(${0.2 * dx}px, ${dy}px) scale(${1 - Math.min(down, 400) / 2400})`
    surround(Math.max(0.3, REST - down / 700))
  }, { passive: true })
  stage.addEventListener('touchend', ({ changedTouches: [touch] }) => {
    if (!start || !touch) return
    const dx = touch.clientX - start.x
    const dy = touch.clientY - start.y
    const way = axis
    if (way === 'down' && dy > DISMISS_PX && Math.abs(dx) < DISMISS_DRIFT) {
      swallow = true
      start = undefined
      root.classList.replace('dragging', 'flung')
      dragged().style.transform = ''
      surround(0)
      // Another viewer may be open by then.
      setTimeout(() => _lb === viewer && close(), FLING_MS)
      return
    }
    rest()
    if (way !== 'side' || Math.abs(dx) < PAGE_PX || Math.abs(dy) >= PAGE_DRIFT || (viewer.items?.length ?? 0) < 2) return
    swallow = true
    _lbShow(viewer.index + (dx < 0 ? 1 : -1))
  }, { passive: true })
  stage.addEventListener('touchcancel', rest, { passive: true })
  // Not every swipe is trailed by a click: the next touch is a new one.
  root.addEventListener('touchstart', () => void (swallow = false), { passive: true, capture: true })
  root.addEventListener('click', (event) => {
    if (!swallow) return
    swallow = false
    event.stopPropagation()
    event.preventDefault()
  }, { capture: true })
}
