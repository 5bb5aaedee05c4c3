/** What pictures are drawn on and encoded from. Phones allow little memory for all surfaces together: each is freed by hand. */
import { withTimeout } from '../base/time.ts'
import { ports } from './ports.ts'

export type Surface = OffscreenCanvas | HTMLCanvasElement
export type Context = OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D

/** Some engines never answer when memory is short. */
const ENCODE_MS = 15_000

export function surface(width: number, height: number): Surface {
  return typeof OffscreenCanvas === 'function' ? new OffscreenCanvas(width, height) : ports.surface(width, height)
}

/** `isRead`: its pixels will be asked for again and again. */
export function contextOf(canvas: Surface, isRead = false): Context {
  const context = (canvas as OffscreenCanvas).getContext('2d', isRead ? { willReadFrequently: true } : undefined)
  if (!context) throw new Error('no drawing context')
  context.imageSmoothingQuality = 'high'
  return context
}

/** Gives its memory back at once. Whatever is no surface is left alone. */
export function avcFree(canvas: unknown): void {
  const isSurface = ['OffscreenCanvas', 'HTMLCanvasElement'].some((name) => {
    const kind = (globalThis as Record<string, unknown>)[name]
    return typeof kind === 'function' && canvas instanceof kind
  })
  if (isSurface) Object.assign(canvas as Surface, { width: 0, height: 0 })
}

/** The encoded picture, or nothing; always an answer. The type says what the engine really wrote. */
export async function avcToBlob(canvas: Surface, type: string, quality?: number): Promise<Blob | null> {
  try {
    const encoded = 'convertToBlob' in canvas
      ? canvas.convertToBlob({ type, quality })
      : new Promise<Blob | null>((resolve) => { canvas.toBlob(resolve, type, quality) })
    return await withTimeout(encoded, ENCODE_MS, 'encode')
  } catch {
    return null
  }
}

/** A part of a picture in another size. Halving it step by step stays smooth where one large step would not. */
export function avcResample(
  source: CanvasImageSource, x: number, y: number, width: number, height: number, toWidth: number, toHeight: number,
): Surface {
  let [from, at, w, h] = [source, [x, y], width, height]
  const drawTo = (nextWidth: number, nextHeight: number): Surface => {
    const next = surface(nextWidth, nextHeight)
    contextOf(next).drawImage(from, at[0]!, at[1]!, w, h, 0, 0, nextWidth, nextHeight)
    if (from !== source) avcFree(from)
    ;[from, at, w, h] = [next, [0, 0], nextWidth, nextHeight]
    return next
  }
  while (w / 2 >= toWidth && h / 2 >= toHeight) drawTo(Math.max(toWidth, Math.round(w / 2)), Math.max(toHeight, Math.round(h / 2)))
  return drawTo(toWidth, toHeight)
}

let isTampered: boolean | undefined

/**
 * True when the browser gives back other pixels than were drawn, as some do against tracking. Whatever is encoded from a
 * surface would then be noise.
 */
export function canvasTampered(): boolean {
  if (isTampered !== undefined) return isTampered
  try {
    const canvas = surface(6, 6)
    const context = contextOf(canvas, true)
    context.fillStyle = 'rgb(123, 61, 201)'
    context.fillRect(0, 0, 6, 6)
    isTampered = String([...context.getImageData(2, 2, 1, 1).data.subarray(0, 3)]) !== '123,61,201'
    avcFree(canvas)
  } catch {
    isTampered = true
  }
  return isTampered
}
