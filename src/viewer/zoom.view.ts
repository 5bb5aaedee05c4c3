/** Zoom and pan change the picture's transform alone, never the layout. */
import { _lb } from './state.view.ts'
import { _lbClampZoom, withinEdges, zoomAbout } from './zoom.ts'

/**
 * The offset sizes ignore the transform, so they are those at zoom 1, as `withinEdges` needs. The
 * limited offsets are written back, so the next zoom starts from where the picture really stands.
 */
export function _lbApply(): void {
  if (!_lb) return
  const { img } = _lb
  Object.assign(_lb, withinEdges(_lb, img.offsetWidth, img.offsetHeight))
  const { zoom, tx, ty } = _lb
  // Moved first in the list, then scaled: the offsets remain pixels of the screen at any zoom.
  img.style.transform = zoom === 1 ? '' : `translate(${tx}px, ${ty}px) scale(${zoom})`
  img.classList.toggle('zoomed', zoom > 1)
}

export function _lbSyncChrome(): void {
  if (!_lb) return
  const { root, zoom, items, index } = _lb
  const readout = root.querySelector<HTMLElement>('.lbzoom')!
  readout.textContent = `${Math.round(zoom * 100)}%`
  readout.classList.toggle('plain', zoom === 1)
  const count = items?.length ?? 0
  root.querySelector('#lbCount')!.textContent = count > 1 ? `${index + 1} / ${count}` : ''
  root.classList.toggle('gallery', count > 1)
}

/**
 * Keeps the offsets, within the edges, unless the zoom comes down to 1.
 */
export function _lbSetZoom(z: number): void {
  if (!_lb) return
  _lb.zoom = _lbClampZoom(z)
  if (_lb.zoom === 1) _lb.tx = _lb.ty = 0
  _lbApply()
  _lbSyncChrome()
}

/** The point of the picture that lies at this point of the screen stays there. */
export function _lbZoomAt(z: number, x: number, y: number): void {
  if (!_lb || _lb.vOn || _lbClampZoom(z) === _lb.zoom) return
  const { left, top, width, height } = _lb.stage.getBoundingClientRect()
  // `zoomAbout` counts from the middle of the stage: in a stage 800 wide at left 0, a pointer at
  // 520 is x = 120.
  Object.assign(_lb, zoomAbout(_lb, z, x - left - width / 2, y - top - height / 2))
  _lbApply()
  _lbSyncChrome()
}
