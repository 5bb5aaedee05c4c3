/** What goes into a conversation when it is no text, whoever made it ready. */
/**
 * A file as it travels: cleaned, with its final type, from wherever it came. The picked file becomes one by `prepareFile`;
 * the photo editor, the recorder and the video preparation make theirs themselves.
 */
export interface PreparedFile {
  bytes: Blob
  /** Shown, and used when it is saved. */
  name: string
  mime: string
  /** Pixels of a picture or video: the bubble gets its place before the bytes are there. */
  w?: number
  h?: number
  as?: FileKind
  /** A photo that disappears so many seconds after it was seen. */
  seconds?: number
  /** A video's still picture for this device. */
  poster?: Uint8Array
  /** Exists nowhere else, as a recording does: it is never dropped, at worst it stays as a failed message. */
  own?: boolean
}

export type FileKind =
  | { kind: 'voice'; dur: number; wave: number[] }
  /** Round; disappears so many seconds after it was seen. */
  | { kind: 'note'; dur: number; vttl?: number }
  | { kind: 'video'; dur?: number; th?: string }
