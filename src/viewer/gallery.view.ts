/** The other pictures and videos that the conversation shows just now, in the order in which they stand there. */
import { el } from '../kit/index.view.ts'
import type { Gallery, GalleryItem } from './items.ts'
import { video } from './ports.ts'

const SHOWN = 'img.fimg, img.pimg, .vtile'

export function collectLogImages(): GalleryItem[] {
  const items: GalleryItem[] = []
  const known = new Set<string>()
  try {
    for (const node of el('log')?.querySelectorAll(SHOWN) ?? []) {
      if (!(node instanceof HTMLImageElement)) {
        const item = video.vidGalleryItem(node)
        if (item) items.push(item)
      } else if (/^(blob|https?):/.test(node.src) && !known.has(node.src)) {
        known.add(node.src)
        items.push({ url: node.src, name: node.alt })
      }
    }
  } catch (error) {
    console.warn('Zelna: gallery:', error)
  }
  return items
}

/** Nothing when this one is not among them. */
export function lbGalleryFor(currentUrl: string): Gallery | undefined {
  const items = collectLogImages()
  const index = items.findIndex((item) => !item.type && item.url === currentUrl)
  return index < 0 ? undefined : { items, index }
}
