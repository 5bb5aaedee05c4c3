/** What the viewer shows: pictures, and videos by their own part. */
export interface PictureItem {
  type?: undefined
  /** Of the decrypted picture in memory, or of the web. */
  url: string
  name: string
}

/** How the viewer reaches a video's still picture. The video part knows the rest of it. */
export interface VideoSource {
  /** Its file in the store. */
  fid(): string | null
  /** A placeholder of a few bytes, that came with the message. */
  th(): string | null
}
export interface VideoItem {
  type: 'video'
  key: string
  name: string
  src: VideoSource
}

export type GalleryItem = PictureItem | VideoItem
export interface Gallery {
  items: readonly GalleryItem[]
  index: number
}
