/** Looks for a code in a picture that the person chose: beside the page where that works, else in small steps on it. */
import { sleep, withTimeout } from '../base/time.ts'
import { sriImport, sriWorkerUrl } from '../base/verified.ts'
import type { ImageAnswer, ImageRequest } from './image.worker.ts'
import imageWorker from './image.worker.ts?worker&url'
import { qrDrawCanvas, QR_DECODE_MAX, type Canvas } from './pixels.ts'
import type { Found, Want } from './read.ts'

const WORKER_MS = 20_000

function makeCanvas(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  return canvas
}

/** The chosen picture, small enough to be searched; nothing when this browser cannot show it. */
export async function openPicture(file: Blob): Promise<Canvas | undefined> {
  const image = new Image()
  image.src = URL.createObjectURL(file)
  try {
    await image.decode()
    return qrDrawCanvas(makeCanvas, image, image.naturalWidth, image.naturalHeight, QR_DECODE_MAX)
  } catch {
    return undefined
  } finally {
    URL.revokeObjectURL(image.src)
  }
}

/** Null: there is no code in it. */
export async function readPicture(picture: Canvas, want: Want = 'text'): Promise<Found | null> {
  const found = await qrFileDecodeViaWorker(picture, want)
  return found === undefined ? decodeHere(picture, want) : found
}

/** Nothing at all when no worker could look; then the page has to. */
export async function qrFileDecodeViaWorker(picture: Canvas, want: Want): Promise<Found | null | undefined> {
  let worker: Worker | undefined
  try {
    const [bmp, url] = await Promise.all([createImageBitmap(picture), sriWorkerUrl(imageWorker)])
    const running = worker = new Worker(url, { type: 'module' })
    const answered = new Promise<ImageAnswer>((resolve, reject) => {
      running.onmessage = ({ data }: MessageEvent<ImageAnswer>) => resolve(data)
      running.onerror = reject
    })
    running.postMessage({ bmp, want } satisfies ImageRequest, [bmp])
    const answer = await withTimeout(answered, WORKER_MS, 'qr')
    return answer.ok ? answer.found : undefined
  } catch {
    return undefined
  } finally {
    worker?.terminate()
  }
}

/** Reads addresses from a running camera; nothing when the reader cannot be loaded. */
export async function ensureQrDecoder(): Promise<((video: HTMLVideoElement) => string | undefined) | undefined> {
  const reader = await sriImport(() => import('./read.ts')).catch(() => undefined)
  return reader && ((video) => reader.qrDecodeMulti(makeCanvas, video, video.videoWidth, video.videoHeight))
}

async function decodeHere(picture: Canvas, want: Want): Promise<Found | null> {
  const { searchStill } = await sriImport(() => import('./read.ts'))
  return (await searchStill(picture, want, makeCanvas, () => sleep(0))) ?? null
}
