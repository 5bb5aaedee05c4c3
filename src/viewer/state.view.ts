import type { GalleryItem, VideoItem } from './items.ts'

/** The open viewer. */
export interface Lightbox {
  root: HTMLElement
  stage: HTMLElement
  /** One for the whole gallery: only its address changes. */
  img: HTMLImageElement
  /** Stands in its place when it cannot be read. */
  err: HTMLElement
  zoom: number
  tx: number
  ty: number
  /** Nothing for a single picture. */
  items: readonly GalleryItem[] | null
  index: number
  /** The one it was opened with. */
  only: GalleryItem | null
  /** Tells a second viewer's moments from those of the first. */
  openedAt: number

  /** A video is shown: there is no zoom. */
  vOn?: boolean
  vItem?: VideoItem
  /** What a finger drags away then. */
  vWrap?: HTMLElement
}

export let _lb: Lightbox | null = null
export const setLightbox = (open: Lightbox | null): void => void (_lb = open)

export const shownItem = ({ items, index, only }: Lightbox): GalleryItem | null => items?.[index] ?? only
