/**
 * A picked file, made ready to leave: pictures lose what their camera wrote into them, videos go through the preparation that
 * `src/app` plugs in. The bytes decide what it is, never its name or declared type alone.
 */
import { INLINE_IMG } from '../store/index.ts'
import { compressImage, imageDims, imgKind, stripImageMeta } from '../media/index.ts'
import type { PreparedFile } from './types.ts'

/** Nothing: this is no video. `msg`: refused, with the reason to show. */
export type VideoPreparation = (file: Blob, mime: string) => Promise<PreparedFile | { msg: string } | undefined>
let prepareVideo: VideoPreparation = async () => undefined
export function plugVideoPreparation(real: VideoPreparation): void {
  prepareVideo = real
}

const NAME_CHARS = 200
const TYPES = { jpeg: 'image/jpeg', png: 'image/png', webp: 'image/webp' } as const

/** `msg`: nothing may leave, and why. "unreadable" when the file went or changed since it was picked. */
export async function prepareFile(file: File | Blob): Promise<PreparedFile | { msg: string } | 'unreadable'> {
  const name = ('name' in file && file.name.slice(0, NAME_CHARS)) || 'file'
  const declared = file.type.toLowerCase() || 'application/octet-stream'
  try {
    const video = await prepareVideo(file, declared)
    if (video) return video
    const kind = imgKind(new Uint8Array(await file.slice(0, 16).arrayBuffer()))
    const mime = kind === 'jpeg' || kind === 'png' || kind === 'webp' ? TYPES[kind] : declared
    if (!INLINE_IMG.has(mime)) return { bytes: file, name, mime: declared }
    return await preparePicture(mime === declared ? file : new Blob([file], { type: mime }), name, mime)
  } catch {
    return 'unreadable'
  }
}

async function preparePicture(file: Blob, name: string, mime: string): Promise<PreparedFile> {
  const smaller = await compressImage(file)
  if (smaller) return { bytes: new Blob([smaller.bytes as BlobPart]), name, mime, w: smaller.w, h: smaller.h }
  const clean = new Blob([stripImageMeta(new Uint8Array(await file.arrayBuffer())) as BlobPart])
  const size = await imageDims(file)
  return { bytes: clean, name, mime, ...(size && { w: size.w, h: size.h }) }
}
