/** A picture over the whole window, with the others of the conversation beside it. */
import { t } from '../base/text.ts'
import { caption, holdTab, iconButton, isStill, LG2, make } from '../kit/index.view.ts'
import { vambClose, vambOpen } from './backdrop/backdrop.view.ts'
import type { Gallery } from './items.ts'
import { _lbDownload, lbShare } from './keep.view.ts'
import { _lbShow } from './paging.view.ts'
import { wirePointers } from './pointers.view.ts'
import { video } from './ports.ts'
import { _lb, setLightbox, shownItem, type Lightbox } from './state.view.ts'
import { wireTouch } from './touch.view.ts'
import { ZOOM_STEP } from './zoom.ts'
import { _lbSetZoom, _lbSyncChrome } from './zoom.view.ts'

/**
 * A closed viewer stays in the page this long after losing `show`; with `isStill()` it waits 0 ms
 * instead.
 */
const FADE_MS = 200
/** The second tap of a double tap that opened it must not close it. */
const OPENING_MS = 400

/**
 * What had the focus when the viewer opened. It gets the focus back at closing and is let go then,
 * so that no element is held on to.
 */
let opener: Element | null = null

/**
 * Builds the whole viewer before `setLightbox` makes it the open one, and only then wires the
 * gestures and keys, whose handlers read `_lb`.
 */
export function openLightbox(url: string, name: string, gallery?: Gallery): void {
  // One viewer at a time. This also gives the focus back to the first opener before the next line
  // reads it, so that a viewer opened over another does not remember a button of the old one.
  closeLightbox()
  opener = document.activeElement
  const root = make('div', 'lightbox')
  root.id = 'lightbox'
  root.dataset.look = 'dark'
  root.dataset.covers = ''
  root.tabIndex = -1
  root.setAttribute('role', 'dialog')
  root.setAttribute('aria-modal', 'true')
  root.setAttribute('aria-label', name || t('prev.image'))
  const stage = make('div', 'lbstage')
  const img = make('img')
  const err = make('p', '', t('file.imgUnavailable'))
  err.hidden = true
  const viewer: Lightbox = {
    root, stage, img, err, zoom: 1, tx: 0, ty: 0, items: gallery?.items ?? null, index: gallery?.index ?? 0,
    only: url ? { url, name } : null, openedAt: performance.now(),
  }
  img.draggable = false
  img.alt = name
  img.addEventListener('load', () => img.classList.remove('turning'))
  img.addEventListener('error', () => {
    img.hidden = true
    err.hidden = false
  })
  // For a video the address stays unset: an empty one would fire `error` and bring up the text for
  // an unreadable picture.
  if (url) img.src = url
  stage.append(img, err)
  const turns = arrows()
  const bar = dock(viewer)
  root.append(stage, ...turns, counter(), bar)
  document.body.append(root)
  LG2.attach(bar, { prio: 95 })
  for (const turn of turns) LG2.attach(turn, { prio: 95, clear: true })
  // Must follow the appending and precede `_lbSyncChrome`, which does nothing without `_lb` and
  // looks up the readout and the counter inside `root`.
  setLightbox(viewer)
  _lbSyncChrome()
  vambOpen(root, gallery?.items[gallery.index] ?? viewer.only)
  // Only a click on the bare surround closes. The picture and the buttons are targets of their
  // own. Opened at 1000 ms, a click at 1250 is ignored, and one at 1400 closes.
  root.addEventListener('click', (event) => {
    if (event.target !== root && event.target !== stage) return
    if (performance.now() - viewer.openedAt >= OPENING_MS && !video.vidLbTapEaten(event)) closeLightbox()
  })
  wirePointers(viewer)
  wireTouch(viewer, closeLightbox)
  root.addEventListener('keydown', holdTab)
  // On the document, so keys work wherever the focus is; `closeLightbox` has to take it off again.
  document.addEventListener('keydown', _lbKey)
  root.focus({ preventScroll: true })
  // One frame later, so that the root first stands in the page without the class and a transition
  // has something to start from.
  requestAnimationFrame(() => root.classList.add('show'))
}

/**
 * Does nothing when no viewer is open, so it may be called at any time. The state is cleared at
 * once; only the element lingers for the fade.
 */
export function closeLightbox(): void {
  if (!_lb) return
  const { root } = _lb
  // An error in the video part is only logged: the keys, the state and the focus must be released
  // all the same.
  try {
    video.vidLbClose(root)
  } catch (error) {
    console.warn('Zelna: viewer:', error)
  }
  vambClose()
  document.removeEventListener('keydown', _lbKey)
  // Whoever looks for the viewer from now on finds none, or the next one.
  root.removeAttribute('id')
  delete root.dataset.covers
  root.classList.remove('show')
  setLightbox(null)
  // The opener may have left the page meanwhile, for instance with its message.
  if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true })
  opener = null
  // The timer holds this very element, so a viewer opened during the fade is not touched.
  setTimeout(() => root.remove(), isStill() ? 0 : FADE_MS)
}

/** Of a file that is gone: a photo that disappears must not stay before somebody's eyes. */
export function forgetPicture(url: string): void {
  // Only the item now on view counts; a video has no address to compare.
  const item = _lb && shownItem(_lb)
  if (item && !item.type && item.url === url) closeLightbox()
}

/**
 * The video part is asked before the modifier keys are looked at, so it also sees combinations
 * with Ctrl, Meta or Alt. The limits are kept elsewhere: `_lbSetZoom` clamps, and `_lbShow` wraps
 * the index.
 */
function _lbKey(event: KeyboardEvent): void {
  if (!_lb || event.defaultPrevented || video.vidLbKey(event) || event.ctrlKey || event.metaKey || event.altKey) return
  const { zoom, index } = _lb
  switch (event.key) {
    case 'Escape': return closeLightbox()
    case '+':
    case '=': return _lbSetZoom(zoom + ZOOM_STEP)
    case '-':
    case '_': return _lbSetZoom(zoom - ZOOM_STEP)
    case '0':
    case 'f': return _lbSetZoom(1)
    case 'ArrowLeft': return _lbShow(index - 1)
    case 'ArrowRight': return _lbShow(index + 1)
  }
}

function arrows(): HTMLElement[] {
  // The index is read at the press, not when the button is made, so each press goes on from the
  // item then shown.
  const prev = iconButton('back', t('lb.prev'), () => _lbShow(_lb!.index - 1))
  const next = iconButton('chevron', t('lb.next'), () => _lbShow(_lb!.index + 1))
  prev.classList.add('lbturn')
  next.classList.add('lbturn', 'next')
  return [prev, next]
}

/**
 * Empty until `_lbSyncChrome` finds it by its id and fills it. As a status, its changes can be
 * read out by a screen reader.
 */
function counter(): HTMLElement {
  const count = make('p')
  count.id = 'lbCount'
  count.setAttribute('role', 'status')
  return count
}

/**
 * The buttons read `viewer.zoom` when pressed. `_lbSyncChrome` finds the readout by its class
 * `lbzoom`, so that name must stay.
 */
function dock(viewer: Lightbox): HTMLElement {
  const bar = make('div', 'lbdock')
  const readout = make('button', 'lbzoom')
  readout.type = 'button'
  caption(readout, t('lb.reset'))
  readout.addEventListener('click', () => _lbSetZoom(1))
  bar.append(
    iconButton('minus', t('lb.zoomOut'), () => _lbSetZoom(viewer.zoom - ZOOM_STEP)),
    readout,
    iconButton('plus', t('lb.zoomIn'), () => _lbSetZoom(viewer.zoom + ZOOM_STEP)),
    make('i'),
    ...('share' in navigator ? [iconButton('share', t('lb.share'), () => share(viewer))] : []),
    iconButton('download', t('common.save'), () => save(viewer)),
    iconButton('close', t('common.close'), closeLightbox),
  )
  return bar
}

/**
 * The viewer closes only if sharing falls back to saving and the bytes are no picture: then the
 * question about the risk needs the room.
 */
function share(viewer: Lightbox): void {
  const item = shownItem(viewer)
  if (item?.type === 'video') video.vidShareItem(item)
  else if (item) void lbShare(item.url, item.name, closeLightbox)
}

function save(viewer: Lightbox): void {
  const item = shownItem(viewer)
  if (item?.type === 'video') video.vidSaveItem(item)
  else if (item) void _lbDownload(item.url, item.name, closeLightbox)
}
