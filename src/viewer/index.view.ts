/** Pictures and videos over the whole window. What shows them is loaded when the first picture stands in a chat. */
import { lateRoom } from '../base/late.ts'
import { el } from '../kit/index.view.ts'
import type { Gallery } from './items.ts'

export type { Gallery, GalleryItem, VideoItem } from './items.ts'
export { collectLogImages, lbGalleryFor } from './gallery.view.ts'
export { _lb, type Lightbox } from './state.view.ts'
export { plugVideoPart } from './ports.ts'

const viewer = lateRoom(() => import('./lightbox.view.ts'))

/** Ahead of the first press, which may come when the network is gone. */
export const warmLightbox = viewer.load

/** `url` is empty for a video, which the gallery names. */
export const openLightbox = (url: string, name: string, gallery?: Gallery): Promise<void> =>
  viewer.enter((room) => room.openLightbox(url, name, gallery), 'lb.noLoad')

export const closeLightbox = (): void => viewer.room?.closeLightbox()
export const forgetPicture = (url: string): void => viewer.room?.forgetPicture(url)
export const lightboxOpen = (): boolean => !!el('lightbox')
