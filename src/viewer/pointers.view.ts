/** The wheel, a double click, one finger or the mouse on an enlarged picture, and two fingers. */
import { _lb, type Lightbox } from './state.view.ts'
import { ZOOM_STEP } from './zoom.ts'
import { _lbApply, _lbSetZoom, _lbZoomAt } from './zoom.view.ts'

const DOUBLE_ZOOM = 2.5

export function wirePointers({ stage, img }: Lightbox): void {
  stage.addEventListener('wheel', (event) => {
    // Works only because the listener is registered as not passive.
    event.preventDefault()
    if (_lb) _lbZoomAt(_lb.zoom + (event.deltaY < 0 ? ZOOM_STEP : -ZOOM_STEP), event.clientX, event.clientY)
  }, { passive: false })
  // An enlarged picture goes back to its own size; otherwise it grows about the pointer.
  img.addEventListener('dblclick', (event) => {
    event.stopPropagation()
    if (_lb && _lb.zoom > 1) _lbSetZoom(1)
    else _lbZoomAt(DOUBLE_ZOOM, event.clientX, event.clientY)
  })

  // The latest event of each pointer that is down, by its id. Its size decides between panning and
  // pinching.
  const down = new Map<number, PointerEvent>()
  let pinch: { distance: number; zoom: number } | undefined
  let pan: { x: number; y: number; tx: number; ty: number } | undefined
  // Call it only with two pointers down. The distance is at least 1, since a pinch divides by it.
  const pair = (): { distance: number; x: number; y: number } => {
    const [a, b] = [...down.values()] as [PointerEvent, PointerEvent]
    return {
      distance: Math.max(1, Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY)),
      x: (a.clientX + b.clientX) / 2, y: (a.clientY + b.clientY) / 2,
    }
  }
  img.addEventListener('pointerdown', (event) => {
    if (!_lb || (event.pointerType === 'mouse' && event.button !== 0)) return
    // Moves keep coming to the picture when the pointer leaves it.
    img.setPointerCapture(event.pointerId)
    down.set(event.pointerId, event)
    img.classList.add('held')
    if (down.size === 2) {
      // Zoom is reckoned from the start of the pinch, not from the last move: begun at 1.5 with
      // fingers 100 px apart, it is 3 at 200 px.
      pinch = { distance: pair().distance, zoom: _lb.zoom }
      pan = undefined
    } else if (down.size === 1 && _lb.zoom > 1) {
      pan = { x: event.clientX, y: event.clientY, tx: _lb.tx, ty: _lb.ty }
    }
  })
  img.addEventListener('pointermove', (event) => {
    if (!_lb || !down.has(event.pointerId)) return
    down.set(event.pointerId, event)
    if (pinch && down.size > 1) {
      const { distance, x, y } = pair()
      _lbZoomAt((pinch.zoom * distance) / pinch.distance, x, y)
    } else if (pan) {
      _lb.tx = pan.tx + event.clientX - pan.x
      _lb.ty = pan.ty + event.clientY - pan.y
      _lbApply()
    }
  })
  const up = (event: PointerEvent): void => {
    // A lifted pointer also loses its capture, so this runs twice; the second time its id is gone.
    // After a pinch the finger left over does not pan until it is pressed anew.
    if (!down.delete(event.pointerId)) return
    pan = undefined
    if (down.size < 2) pinch = undefined
    if (!down.size) img.classList.remove('held')
  }
  for (const end of ['pointerup', 'pointercancel', 'lostpointercapture'] as const) img.addEventListener(end, up)
}
