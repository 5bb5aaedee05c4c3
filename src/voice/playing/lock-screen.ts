/** What a locked phone shows of a note, and its buttons. It names nobody. */
import { isOnPhone } from '../../base/audible.ts'
import { t } from '../../base/text.ts'
import { mediaFace } from '../../lock/index.ts'
import { pauseVoicePlayback, playerChanged, voicePauseToggle, voicePlay, voicePos, voiceRate, voiceSeek } from './player.ts'

let ours = false

export function followLockScreen(): void {
  if (typeof navigator === 'undefined' || !navigator.mediaSession) return
  playerChanged.on(() => show(navigator.mediaSession))
}

/** Whoever else used it is done. */
export function refollowLockScreen(): void {
  ours = false
  playerChanged.emit()
}

function show(screen: MediaSession): void {
  const session = voicePlay()
  const shown = session?.speaker.keepsPitch ? session : undefined
  if (!!shown !== ours) {
    ours = !!shown
    screen.metadata = shown ? new MediaMetadata(mediaFace(t('voice.msg'))) : null
    // From outside of the page no sound starts into a call.
    screen.setActionHandler('play', shown ? () => void (voicePlay()?.paused && !isOnPhone() && voicePauseToggle()) : null)
    screen.setActionHandler('pause', shown ? pauseVoicePlayback : null)
    screen.setActionHandler('seekto', shown ? ({ seekTime }) => voiceSeek(seekTime ?? 0) : null)
  }
  screen.playbackState = shown ? (shown.paused ? 'paused' : 'playing') : 'none'
  if (shown && Number.isFinite(shown.dur) && shown.dur > 0) {
    screen.setPositionState({ duration: shown.dur, playbackRate: voiceRate(), position: Math.min(shown.dur, voicePos()) })
  }
}
