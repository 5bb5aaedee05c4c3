/** The viewer of pictures, opened and looked at by a script. */
import { el } from '../kit/index.view.ts'
import { hadBackdrop, vambDebug } from './backdrop/backdrop.view.ts'
import type { PictureItem } from './items.ts'
import { closeLightbox, openLightbox } from './lightbox.view.ts'
import { _lbShow } from './paging.view.ts'
import { _lb } from './state.view.ts'

export const open = {
  /** From the first backdrop on. */
  get vamb() { return hadBackdrop ? vambDebug : undefined },
}

export const driven = {
  lbOpen(items: PictureItem[], index = 0): boolean {
    const shown = items[index]
    if (shown) openLightbox(shown.url, shown.name, { items, index })
    return !!shown
  },
  lbPage(step: number): true {
    if (_lb) _lbShow(_lb.index + step)
    return true
  },
  lbClose(): boolean {
    closeLightbox()
    return !el('lightbox')
  },
  lbState() {
    if (!_lb) return null
    const { img, err, items, index } = _lb
    return { attached: img.isConnected, err: !err.hidden, src: img.src, index, n: items?.length ?? 1, w: img.hidden ? -1 : img.clientWidth }
  },
}
