/** The one camera of the page, whoever looks through it. Letting go is always safe, and always complete. */
import { joinAudible } from '../base/audible.ts'
import { applyContinuousAF, pickRearCameraStream, stopStream } from './lens.ts'

/** Counts every release: a camera that arrives after one belongs to nobody. */
let generation = 0
/** Without a video until somebody looks through it. */
let running: { stream: MediaStream; video?: HTMLVideoElement } | undefined

joinAudible({ shownIn: () => running?.video?.closest('.modal')?.id, unseen: stopCamera })

export function stopCamera(): void {
  generation++
  if (!running) return
  const { stream, video } = running
  running = undefined
  stopStream(stream)
  if (!video) return
  video.pause()
  video.srcObject = null
}

/** Nothing when there is no camera; `'late'` when somebody let go, left the page or opened another meanwhile. */
export async function openCamera(): Promise<MediaStream | 'late' | undefined> {
  stopCamera()
  const mine = generation
  const stream = isSecureContext && 'mediaDevices' in navigator ? await pickRearCameraStream().catch(() => undefined) : undefined
  // Where nobody looks, nobody would see that it runs.
  if (mine !== generation || (stream && document.hidden)) {
    stopStream(stream)
    return 'late'
  }
  if (stream) running = { stream }
  return stream
}

/** Shows the camera and looks at each new picture of it, until `look` says true or somebody lets go. */
export function watchCamera(stream: MediaStream, video: HTMLVideoElement, look: (video: HTMLVideoElement) => boolean): void {
  running = { stream, video }
  video.srcObject = stream
  void video.play().catch(() => {})
  void applyContinuousAF(stream)
  // The same picture twice would only cost the battery.
  const next = (step: () => void): void => {
    if ('requestVideoFrameCallback' in video) video.requestVideoFrameCallback(step)
    else requestAnimationFrame(step)
  }
  const step = (): void => {
    if (running?.stream !== stream) return
    if (!video.videoWidth || !look(video)) next(step)
  }
  next(step)
}
