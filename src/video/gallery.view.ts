/** How the viewer finds the videos between the pictures of a conversation. */
import { collectLogImages, type Gallery, type VideoItem } from '../viewer/index.view.ts'
import type { VidSource } from './source.ts'
import { vidState } from './state.ts'

/** What a tile stands for. */
export const sources = new WeakMap<Element, VidSource>()

export interface VidItem extends VideoItem {
  src: VidSource
}
export const vidItem = (src: VidSource): VidItem => ({ type: 'video', key: src.key, name: src.name(), src })

const isPlayable = (src: VidSource): boolean => !!src.fid() && ['ready', 'sending', 'noplay'].includes(vidState(src))

/** Nothing for one that is still to be downloaded. */
export function vidGalleryItem(tile: Element): VidItem | null {
  const src = sources.get(tile)
  return src && isPlayable(src) ? vidItem(src) : null
}

export function vidGalleryFor(src: VidSource): Gallery {
  const items = collectLogImages()
  const index = items.findIndex((item) => item.type === 'video' && item.key === src.key)
  return index < 0 ? { items: [vidItem(src)], index: 0 } : { items, index }
}
