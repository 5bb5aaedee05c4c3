/** Pictures made easier to read: smaller, turned, cut to their middle, and with their greys pulled apart. */

export interface Pixels {
  data: Uint8ClampedArray
  width: number
  height: number
}
export type Canvas = HTMLCanvasElement | OffscreenCanvas
export type Source = CanvasImageSource
/** The page and a worker make their canvases in different ways. */
export type MakeCanvas = (width: number, height: number) => Canvas

/** The longer side of a still picture, and of a live frame, before anything is searched in it. */
export const QR_DECODE_MAX = 1100
export const QR_LIVE_MAX = 800
export const CROP_PART = 0.62
export const CROP_UP = 1.7
const CROP_LEAST = 16
/** Greys that reach this far apart are readable as they are. */
const WIDE_RANGE = 250

/** In place, to grey and then from black to white: whoever wants the plain picture looks at it first. */
export function qrStretch(pixels: Pixels): Pixels {
  const { data } = pixels
  let least = 255
  let most = 0
  for (let at = 0; at < data.length; at += 4) {
    const grey = Math.floor((299 * data[at]! + 587 * data[at + 1]! + 114 * data[at + 2]!) / 1000)
    data[at] = data[at + 1] = data[at + 2] = grey
    if (grey < least) least = grey
    if (grey > most) most = grey
  }
  const range = most - least
  if (range <= 0 || range >= WIDE_RANGE) return pixels
  for (let at = 0; at < data.length; at += 4) {
    data[at] = data[at + 1] = data[at + 2] = Math.floor(((data[at]! - least) * 255) / range)
  }
  return pixels
}

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

function drawn(make: MakeCanvas, width: number, height: number, draw: (context: Context) => void): Canvas | undefined {
  try {
    const canvas = make(width, height)
    const context = canvas.getContext('2d', { willReadFrequently: true }) as Context | null
    if (!context) return undefined
    draw(context)
    return canvas
  } catch {
    return undefined
  }
}

export function pixelsOf(canvas: Canvas | undefined): Pixels | undefined {
  try {
    return (canvas?.getContext('2d') as Context | null | undefined)?.getImageData(0, 0, canvas!.width, canvas!.height)
  } catch {
    return undefined
  }
}

/** Smaller when its longer side is above `most`, never larger. */
export function qrDrawCanvas(make: MakeCanvas, source: Source, width: number, height: number, most: number): Canvas | undefined {
  const scale = Math.min(1, most / Math.max(width, height))
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number]
  return drawn(make, w, h, (context) => context.drawImage(source, 0, 0, w, h))
}

/** The square in the middle, enlarged: a code far away fills it. */
export function qrCenterCrop(make: MakeCanvas, source: Source, width: number, height: number, up: number): Canvas | undefined {
  const side = Math.max(CROP_LEAST, Math.floor(Math.min(width, height) * CROP_PART))
  const size = Math.min(Math.round(side * up), Math.round(QR_DECODE_MAX * 1.2))
  return drawn(make, size, size, (context) => {
    context.imageSmoothingEnabled = true
    context.drawImage(source, (width - side) / 2, (height - side) / 2, side, side, 0, 0, size, size)
  })
}

/** By quarter turns, clockwise. */
export function qrRotate(make: MakeCanvas, source: Source, width: number, height: number, quarters: number): Canvas | undefined {
  const [w, h] = quarters % 2 ? [height, width] : [width, height]
  return drawn(make, w, h, (context) => {
    context.translate(w / 2, h / 2)
    context.rotate((quarters * Math.PI) / 2)
    context.drawImage(source, -width / 2, -height / 2)
  })
}
