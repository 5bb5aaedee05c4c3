/** Photos drawn anew before they are sent: smaller, upright, and without anything their camera wrote. */
import { avcFree, avcToBlob, canvasTampered, contextOf, surface } from '../surface.ts'
import { imgAnimated } from './animation.ts'
import { safeCreateImageBitmap } from './decode.ts'
import type { Dims } from './dimensions.ts'
import { imgKind, type ImageKind } from './kind.ts'
import { imgOrientation } from './orientation.ts'
import { stripImageMeta } from './strip.ts'

const IMG_MAX_DIM = 2048
const IMG_Q = 0.82
/** What is smaller and needs no smaller size is left alone. */
const IMG_MIN_COMPRESS = 900 * 1024

export type Redrawn = Dims & { bytes: Uint8Array }

const TYPES: Record<string, string> = {
  'image/jpeg': 'image/jpeg', 'image/jpg': 'image/jpeg', 'image/webp': 'image/webp', 'image/png': 'image/png',
}

/** A large photo in its own format; nothing when the file is better sent stripped. */
export async function compressImage(file: Blob): Promise<Redrawn | undefined> {
  const declared = file.type.toLowerCase()
  const type = Object.hasOwn(TYPES, declared) ? TYPES[declared]! : undefined
  if (!type) return undefined
  try {
    const bytes = new Uint8Array(await file.arrayBuffer())
    const kind = imgKind(bytes)
    const isFine = mayGoStripped(bytes, kind)
    // Drawn anew it would stand still.
    if (isFine && kind === 'webp' && imgAnimated(bytes, kind)) return undefined
    const drawn = await redraw(file, type, (scale) => isFine && scale === 1 && file.size < IMG_MIN_COMPRESS)
    return drawn && drawn.bytes.length >= file.size && isFine ? undefined : drawn
  } catch {
    return undefined
  }
}

/** A photo in a format that only a decoder can clean (HEIC, AVIF, TIFF), as JPEG; nothing where this browser has none. */
export async function photoAsJpeg(file: Blob): Promise<Redrawn | undefined> {
  try {
    const kind = imgKind(new Uint8Array(await file.slice(0, 16).arrayBuffer()))
    return kind === 'heif' || kind === 'tiff' ? await redraw(file, 'image/jpeg') : undefined
  } catch {
    return undefined
  }
}

async function redraw(file: Blob, type: string, isFine?: (scale: number) => boolean): Promise<Redrawn | undefined> {
  const picture = canvasTampered() ? undefined : await safeCreateImageBitmap(file)
  if (!picture) return undefined
  try {
    const scale = Math.min(1, IMG_MAX_DIM / Math.max(picture.width, picture.height))
    if (isFine?.(scale)) return undefined
    const [w, h] = [picture.width, picture.height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number]
    const canvas = surface(w, h)
    const pen = contextOf(canvas)
    if (type === 'image/jpeg') {
      // It has no transparency: what shows through would turn black.
      pen.fillStyle = '#fff'
      pen.fillRect(0, 0, w, h)
    }
    pen.drawImage(picture, 0, 0, w, h)
    const encoded = await avcToBlob(canvas, type, IMG_Q)
    avcFree(canvas)
    // Some encoders add the colour profile of the screen.
    return encoded?.type === type ? { bytes: stripImageMeta(new Uint8Array(await encoded.arrayBuffer())), w, h } : undefined
  } finally {
    picture.close()
  }
}

/**
 * Stripped of its orientation, a photo taken sideways would arrive lying down. And a damaged one may keep the place where it was
 * taken: whoever strips it passes on what he cannot read.
 */
const mayGoStripped = (bytes: Uint8Array, kind: ImageKind): boolean =>
  imgOrientation(bytes, kind) === 1 && !!stripImageMeta(bytes, { strict: true })
