/** What a locked phone shows of a video, and its buttons. It names nobody. */
import { isOnPhone } from '../../base/audible.ts'
import { t } from '../../base/text.ts'
import { mediaFace } from '../../lock/index.ts'
import { refollowLockScreen } from '../../voice/index.ts'
import { isPlaying, vidEl, vidSeekBy, vidSeekTo } from './element.view.ts'

const STEP_S = 10
const ACTIONS = ['play', 'pause', 'seekto', 'seekbackward', 'seekforward'] as const

export let VID_MS = false

export function vidMediaSession(on: boolean): void {
  const screen = navigator.mediaSession as MediaSession | undefined
  if (!screen || (!on && !VID_MS)) return
  try {
    if (on) show(screen)
    else giveBack(screen)
  } catch {
    // A platform that knows only some of it.
  }
}

function show(screen: MediaSession): void {
  const video = vidEl()
  if (!VID_MS) {
    VID_MS = true
    screen.metadata = new MediaMetadata(mediaFace(t('vid.msg')))
    // From outside of the page no sound starts into a call.
    screen.setActionHandler('play', () => void (!isPlaying() && !isOnPhone() && video.play().catch(() => {})))
    screen.setActionHandler('pause', () => video.pause())
    screen.setActionHandler('seekto', ({ seekTime }) => vidSeekTo(seekTime ?? 0))
    screen.setActionHandler('seekbackward', ({ seekOffset }) => vidSeekBy(-(seekOffset ?? STEP_S)))
    screen.setActionHandler('seekforward', ({ seekOffset }) => vidSeekBy(seekOffset ?? STEP_S))
  }
  screen.playbackState = video.paused ? 'paused' : 'playing'
  const { duration, playbackRate, currentTime } = video
  if (Number.isFinite(duration) && duration > 0) screen.setPositionState({ duration, playbackRate, position: Math.min(duration, currentTime) })
}

function giveBack(screen: MediaSession): void {
  VID_MS = false
  screen.metadata = null
  screen.playbackState = 'none'
  for (const action of ACTIONS) screen.setActionHandler(action, null)
  refollowLockScreen()
}
