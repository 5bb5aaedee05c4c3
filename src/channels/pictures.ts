/** The picture of a channel, small enough to ride in one item and free of what a camera wrote into it. */
import { feed_inline_max } from '../core/index.ts'
import {
  avcFree, avcResample, avcToBlob, canvasTampered, decodeDimsOk, isMetadataFree, safeCreateImageBitmap, stripImageMeta,
} from '../media/index.ts'
import { INLINE_IMG } from '../store/index.ts'

const SIDE = 256

export interface Picture {
  bytes: Uint8Array
  mime: string
}

export const avBytesOk = (bytes: Uint8Array, mime: string): boolean =>
  bytes.length > 0 && bytes.length <= feed_inline_max() && decodeDimsOk(bytes) && INLINE_IMG.has(mime.toLowerCase())

/** The middle of it. Undefined: the browser cannot make one that is small enough. */
async function downscaleAvatar(file: Blob): Promise<Picture | undefined> {
  const picture = await safeCreateImageBitmap(file)
  if (!picture) return undefined
  const { width, height } = picture
  const side = Math.min(width, height)
  const drawn = avcResample(picture, (width - side) / 2, (height - side) / 2, side, side, SIDE, SIDE)
  picture.close()
  try {
    const made = await encoded(drawn, 'image/webp', 0.8) ?? (await encoded(drawn, 'image/jpeg', 0.82))
    return made && avBytesOk(made.bytes, made.mime) ? made : undefined
  } finally {
    avcFree(drawn)
  }
}

async function encoded(drawn: Parameters<typeof avcToBlob>[0], type: string, quality: number): Promise<Picture | undefined> {
  const blob = await avcToBlob(drawn, type, quality)
  // Some encoders add the colour profile of the screen, which may be nobody else's.
  return blob?.type === type ? { bytes: stripImageMeta(new Uint8Array(await blob.arrayBuffer())), mime: type } : undefined
}

/** The file as it is, when it is small and proven clean: for browsers that spoil whatever is drawn. */
async function asItIs(file: Blob): Promise<Picture | undefined> {
  if (file.size > 2 * feed_inline_max()) return undefined
  const bytes = stripImageMeta(new Uint8Array(await file.arrayBuffer()))
  return avBytesOk(bytes, file.type) && isMetadataFree(bytes) ? { bytes, mime: file.type } : undefined
}

export const channelPicture = async (file: Blob): Promise<Picture | undefined> =>
  (canvasTampered() ? undefined : await downscaleAvatar(file).catch(() => undefined)) ?? (await asItIs(file).catch(() => undefined))
