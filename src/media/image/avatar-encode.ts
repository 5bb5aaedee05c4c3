/** The square of a photo that somebody shows as their picture: small enough to travel, and free of what the photo knew. */
import { avcFree, avcResample, avcToBlob, contextOf, surface, type Surface } from '../surface.ts'
import { AV_MAX } from './avatar.ts'
import { stripImageMeta } from './strip.ts'

const AVC_SIDES = [512, 448, 384]
const AVC_Q = [0.86, 0.8, 0.72, 0.64, 0.56, 0.5]

export interface Square {
  x: number
  y: number
  side: number
}
export interface AvcResult {
  bytes: Uint8Array
  mime: string
  w: number
  h: number
}

/** The largest and best that fits; nothing when none does, or once `goesOn` says no. */
export async function avcEncode(photo: ImageBitmap, { x, y, side }: Square, goesOn: () => boolean): Promise<AvcResult | undefined> {
  const encoder = { webp: undefined as boolean | undefined }
  for (const to of AVC_SIDES) {
    if (!goesOn()) return undefined
    const square = avcResample(photo, x, y, side, side, to, to)
    try {
      const fitting = await encodeSquare(square, to, encoder, goesOn)
      if (fitting) return { bytes: stripImageMeta(new Uint8Array(await fitting.arrayBuffer())), mime: fitting.type, w: to, h: to }
    } finally {
      avcFree(square)
    }
  }
  return undefined
}

async function encodeSquare(
  square: Surface, side: number, encoder: { webp: boolean | undefined }, goesOn: () => boolean,
): Promise<Blob | undefined> {
  if (encoder.webp !== false) {
    for (const quality of AVC_Q) {
      const encoded = await avcToBlob(square, 'image/webp', quality)
      if (!goesOn()) return undefined
      if (!encoded) continue
      // An engine without WebP writes PNG and says nothing.
      encoder.webp = encoded.type === 'image/webp'
      if (!encoder.webp) break
      if (encoded.size <= AV_MAX) return encoded
    }
    if (encoder.webp) return undefined
    encoder.webp = false
  }
  return asJpeg(square, side, goesOn)
}

async function asJpeg(square: Surface, side: number, goesOn: () => boolean): Promise<Blob | undefined> {
  const flat = surface(side, side)
  try {
    const pen = contextOf(flat)
    // It has no transparency: what shows through would turn black.
    pen.fillStyle = '#fff'
    pen.fillRect(0, 0, side, side)
    pen.drawImage(square, 0, 0)
    for (const quality of AVC_Q) {
      const encoded = await avcToBlob(flat, 'image/jpeg', quality)
      if (!goesOn()) return undefined
      if (encoded?.type === 'image/jpeg' && encoded.size <= AV_MAX) return encoded
    }
    return undefined
  } finally {
    avcFree(flat)
  }
}
