import { onIos } from '../../kit/index.view.ts'
import { _lb } from '../../viewer/index.view.ts'
import { vidEl } from './element.view.ts'

/** The player of an iPhone fills the screen by itself: there the page can't. */
type OwnFull = HTMLVideoElement & { webkitEnterFullscreen?: () => void }

export const vidFsOk = (): boolean =>
  document.fullscreenEnabled || (onIos() && !!(vidEl() as OwnFull).webkitEnterFullscreen)

/** A refusal changes nothing. */
export function vidFsToggle(): void {
  if (document.fullscreenElement) return void document.exitFullscreen().catch(() => {})
  if (document.fullscreenEnabled) return void fill().catch(() => {})
  try {
    ;(vidEl() as OwnFull).webkitEnterFullscreen?.()
  } catch {
    // Before it has a picture.
  }
}

/** The whole viewer, with its controls, turned as the picture lies. */
async function fill(): Promise<void> {
  await _lb?.root.requestFullscreen()
  const { videoWidth, videoHeight } = vidEl()
  const screen = globalThis.screen.orientation as ScreenOrientation & { lock?: (way: string) => Promise<void> }
  if (videoWidth) await screen.lock?.(videoWidth > videoHeight ? 'landscape' : 'portrait')
}

export function leaveFull(): void {
  if (document.fullscreenElement && _lb?.root.contains(document.fullscreenElement)) void document.exitFullscreen().catch(() => {})
}
