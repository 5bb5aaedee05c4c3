/** What plays videos inside the viewer. `src/app` plugs it in; without it the viewer shows pictures. */
import type { GalleryItem, VideoItem } from './items.ts'

export interface VideoPart {
  /** A tile of the log; null where it cannot be played yet. */
  vidGalleryItem(tile: Element): VideoItem | null
  /** True: it is a video, and shown. For a picture it only stops what played. */
  vidLbShow(item: GalleryItem): boolean
  vidLbClose(viewer: HTMLElement): void
  /** True: the key was for the video. */
  vidLbKey(event: KeyboardEvent): boolean
  /** True: the tap only woke its controls. */
  vidLbTapEaten(event: MouseEvent): boolean
  vidShareItem(item: VideoItem): void
  vidSaveItem(item: VideoItem): void
  /** Its still picture, if it is in memory; later, from the store; and its placeholder, as a tiny image address. */
  vidPosterSync(fid: string): string | null
  vidPosterUrl(fid: string): Promise<string | null>
  vidThUrl(placeholder: string): string | null
}

export const video: VideoPart = {
  vidGalleryItem: () => null,
  vidLbShow: () => false,
  vidLbClose() {},
  vidLbKey: () => false,
  vidLbTapEaten: () => false,
  vidShareItem() {},
  vidSaveItem() {},
  vidPosterSync: () => null,
  vidPosterUrl: () => Promise.resolve(null),
  vidThUrl: () => null,
}
export const plugVideoPart = (real: VideoPart): void => void Object.assign(video, real)
