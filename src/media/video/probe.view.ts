/** Looks at a video with a player that nobody sees: how large and long it is, and one frame of it. */
import { sleep } from '../../base/time.ts'
import type { MediaInfo } from '../strip/plan.ts'
import { avcFree, avcToBlob, contextOf, surface, type Surface } from '../surface.ts'
import { vidThB64, vidThEncode } from './placeholder.ts'
import { noProbe, withContainer, type ProbeResult } from './probe.ts'

export interface FrameGrab {
  canvas: Surface
  /** A small copy. */
  w: number
  h: number
  rgba: Uint8ClampedArray
  /** Films often begin so: a later picture says more. */
  isBlack: boolean
}

const STEP_MS = 1500
/** Of 255, on the whole. */
const DARK = 12
const POSTER_SIDE = 720, SMALL_SIDE = 100

export async function vidProbe(blob: Blob, info: MediaInfo, ms: number): Promise<ProbeResult> {
  const url = URL.createObjectURL(blob)
  try {
    return await vidProbeUrl(url, info, ms)
  } finally {
    URL.revokeObjectURL(url)
  }
}

/** Never fails, and answers within `ms` with what it knows by then. */
export async function vidProbeUrl(url: string, info: MediaInfo, ms: number): Promise<ProbeResult> {
  const deadline = performance.now() + ms
  const left = (): number => deadline - performance.now()
  const wait = (event: string): Promise<boolean> => vidWaitEv(video, event, Math.min(STEP_MS, left()))
  const result = noProbe()
  const video = hiddenPlayer()
  let kept: FrameGrab | null = null
  try {
    const hasMetadata = wait('loadedmetadata')
    video.src = url
    document.body.append(video)
    if (!(await hasMetadata) && !video.readyState && left() > 0) {
      // Some engines fetch nothing before they play.
      void video.play().catch(() => {})
      if (!video.readyState) await vidWaitEv(video, 'loadedmetadata', left())
      video.pause()
    }
    if (!video.readyState) return withContainer(result, info)
    if (video.duration === Infinity && left() > 0) {
      // A recording states no length before somebody went to its end.
      const isKnown = wait('durationchange')
      video.currentTime = 1e101
      await isKnown
    }
    if (Number.isFinite(video.duration) && video.duration > 0) result.dur = video.duration
    Object.assign(result, { w: video.videoWidth, h: video.videoHeight })
    withContainer(result, info)
    if (!video.videoWidth) return result

    const { dur } = result
    for (const position of [dur ? Math.min(1, dur / 4) : 0.05, dur ? dur / 2 : 0.5]) {
      if (left() <= 0) break
      const arrived = wait('seeked')
      video.currentTime = position
      await arrived
      await nextFrame(video)
      const grab = vidGrab(video, POSTER_SIDE)
      if (grab) {
        avcFree(kept?.canvas)
        kept = grab
      }
      if (kept && !kept.isBlack) break
    }
    if (kept) {
      const hash = vidThEncode(kept.w, kept.h, kept.rgba)
      result.th = hash ? vidThB64(hash) : null
      result.jpeg = await vidJpeg(kept.canvas)
    }
    return result
  } catch {
    return withContainer(result, info)
  } finally {
    avcFree(kept?.canvas)
    video.pause()
    video.removeAttribute('src')
    video.load()
    video.remove()
  }
}

function hiddenPlayer(): HTMLVideoElement {
  const video = document.createElement('video')
  Object.assign(video, { muted: true, playsInline: true, preload: 'auto', disablePictureInPicture: true, disableRemotePlayback: true })
  video.setAttribute('aria-hidden', 'true')
  Object.assign(video.style, {
    position: 'fixed', left: '-99px', top: '0', width: '4px', height: '4px', opacity: '0', pointerEvents: 'none',
  })
  return video
}

/** True when the event came; false on an error, or when the time is over. */
function vidWaitEv(element: HTMLMediaElement, event: string, ms: number): Promise<boolean> {
  return new Promise((resolve) => {
    const settle = (came: boolean): void => {
      clearTimeout(timer)
      element.removeEventListener(event, onEvent)
      element.removeEventListener('error', onError)
      resolve(came)
    }
    const onEvent = (): void => settle(true)
    const onError = (): void => settle(false)
    const timer = setTimeout(onError, Math.max(1, ms))
    element.addEventListener(event, onEvent)
    element.addEventListener('error', onError)
  })
}

async function nextFrame(video: HTMLVideoElement): Promise<void> {
  if (!('requestVideoFrameCallback' in video)) return sleep(100)
  await Promise.race([new Promise((resolve) => { video.requestVideoFrameCallback(resolve) }), sleep(150)])
}

export function vidGrab(video: HTMLVideoElement, maxLong = POSTER_SIDE): FrameGrab | null {
  const { videoWidth: width, videoHeight: height } = video
  if (!width || !height) return null
  let small: Surface | undefined
  try {
    const canvas = scaled(video, width, height, maxLong)
    small = scaled(canvas, canvas.width, canvas.height, SMALL_SIDE)
    const { width: w, height: h } = small
    const rgba = contextOf(small).getImageData(0, 0, w, h).data
    let light = 0
    for (let i = 0; i < rgba.length; i += 4) light += 0.299 * rgba[i]! + 0.587 * rgba[i + 1]! + 0.114 * rgba[i + 2]!
    return { canvas, w, h, rgba, isBlack: light / (w * h) < DARK }
  } catch {
    return null
  } finally {
    avcFree(small)
  }
}

function scaled(source: CanvasImageSource, width: number, height: number, maxLong: number): Surface {
  const scale = Math.min(1, maxLong / Math.max(width, height))
  const canvas = surface(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)))
  contextOf(canvas).drawImage(source, 0, 0, canvas.width, canvas.height)
  return canvas
}

export async function vidJpeg(canvas: Surface): Promise<Uint8Array | null> {
  const encoded = await avcToBlob(canvas, 'image/jpeg', 0.8)
  return encoded && new Uint8Array(await encoded.arrayBuffer())
}
