import { avcFree, avcToBlob, canvasTampered, contextOf, surface } from '../surface.ts'
import { safeCreateImageBitmap } from './decode.ts'
import type { Dims } from './dimensions.ts'
import { imgKind } from './kind.ts'
import { imgOrientation } from './orientation.ts'
import { stripImageMeta } from './strip.ts'

export const IMG_MAX_DIM = 2048
export const IMG_Q = 0.82
/** What is smaller and needs no smaller size is left alone. */
export const IMG_MIN_COMPRESS = 900 * 1024

const TYPES: Record<string, string> = {
  'image/jpeg': 'image/jpeg', 'image/jpg': 'image/jpeg', 'image/webp': 'image/webp', 'image/png': 'image/png',
}

/** A large photo in its own format, drawn anew and so without any metadata; nothing when the file is better sent stripped. */
export async function compressImage(file: Blob): Promise<(Dims & { bytes: Uint8Array }) | undefined> {
  const declared = file.type.toLowerCase()
  const type = Object.hasOwn(TYPES, declared) ? TYPES[declared]! : undefined
  if (!type || canvasTampered()) return undefined
  const picture = await safeCreateImageBitmap(file)
  if (!picture) return undefined
  try {
    const scale = Math.min(1, IMG_MAX_DIM / Math.max(picture.width, picture.height))
    if (scale === 1 && file.size < IMG_MIN_COMPRESS && !(await isTurned(file))) return undefined
    const [w, h] = [picture.width, picture.height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number]
    const canvas = surface(w, h)
    contextOf(canvas).drawImage(picture, 0, 0, w, h)
    const encoded = await avcToBlob(canvas, type, IMG_Q)
    avcFree(canvas)
    if (encoded?.type !== type || (encoded.size >= file.size && !(await isTurned(file)))) return undefined
    // Some encoders add the colour profile of the screen.
    return { bytes: stripImageMeta(new Uint8Array(await encoded.arrayBuffer())), w, h }
  } catch {
    return undefined
  } finally {
    picture.close()
  }
}

/** Stripped of its orientation, a photo taken sideways would arrive lying down. Drawn anew it stands. */
async function isTurned(file: Blob): Promise<boolean> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  return imgOrientation(bytes, imgKind(bytes)) > 1
}
