/*
 * Turns the open viewer to another item: it sets the index, resets the zoom, and hands the item to
 * the backdrop and the video part before the picture element gets its address.
 */
import { vambShow } from './backdrop/backdrop.view.ts'
import { video } from './ports.ts'
import { _lb } from './state.view.ts'
import { _lbSetZoom } from './zoom.view.ts'

/** Round and round: before the first stands the last. */
export function _lbShow(i: number): void {
  if (!_lb?.items || _lb.items.length < 2) return
  const { items, img, err } = _lb
  // The remainder of a negative number is negative, hence the second one: of three items, -1 gives
  // 2, and 3 gives 0.
  _lb.index = ((i % items.length) + items.length) % items.length
  const item = items[_lb.index]!
  // After the index is set, because this also rewrites the counter.
  _lbSetZoom(1)
  vambShow(item)
  // Asked for pictures too, as that stops a playing video.
  if (video.vidLbShow(item) || item.type === 'video') return
  err.hidden = true
  img.hidden = false
  img.classList.add('turning')
  img.alt = item.name
  img.src = item.url
}
