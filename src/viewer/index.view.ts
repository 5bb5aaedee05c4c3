/** Pictures and videos over the whole window. What shows them is loaded when the first picture stands in a chat. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { sriImport } from '../base/verified.ts'
import { el } from '../kit/index.view.ts'
import type { Gallery } from './items.ts'

export type { Gallery, GalleryItem, VideoItem } from './items.ts'
export { collectLogImages, lbGalleryFor } from './gallery.view.ts'
export { _lb, type Lightbox } from './state.view.ts'
export { plugVideoPart } from './ports.ts'

type Room = typeof import('./lightbox.view.ts')
let loading: Promise<Room> | undefined
let room: Room | undefined

/** Ahead of the first press, which may come when the network is gone. */
export function warmLightbox(): Promise<Room> {
  loading ??= sriImport(() => import('./lightbox.view.ts'))
  return loading.then((loaded) => (room = loaded), (error: unknown) => {
    loading = undefined
    throw error
  })
}

/** `url` is empty for a video, which the gallery names. */
export async function openLightbox(url: string, name: string, gallery?: Gallery): Promise<void> {
  try {
    ;(room ?? await warmLightbox()).openLightbox(url, name, gallery)
  } catch (error) {
    console.warn('Zelna: viewer:', error)
    toast(t('lb.noLoad'))
  }
}

export const closeLightbox = (): void => room?.closeLightbox()
export const lightboxOpen = (): boolean => !!el('lightbox')
