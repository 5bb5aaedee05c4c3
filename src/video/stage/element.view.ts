/** The one player of the whole run: where a press once let it sound, it may do so again. */
import { hush, isRecording, joinAudible } from '../../base/audible.ts'
import { onWebKit } from '../../base/engine.ts'
import { playSilence } from '../../voice/index.ts'
import { t } from '../../base/text.ts'
import { stage } from './state.view.ts'

export let VID_EL: HTMLVideoElement | null = null
let VID_EL_UNLOCKED = false
const film = joinAudible({ rest: vidPauseAll, plays: () => (isPlaying() ? stage.load?.src.fid() || undefined : undefined) })

const listeners: [type: string, listen: () => void][] = []
/** Heard only while it is about the video that is shown. */
export const onVideo = (type: keyof HTMLMediaElementEventMap, listen: () => void): void => void listeners.push([type, listen])

export function vidEl(): HTMLVideoElement {
  if (VID_EL) return VID_EL
  const video = document.createElement('video')
  // Nothing decrypted leaves the device by the browser's own ways.
  Object.assign(video, { playsInline: true, preload: 'auto', disablePictureInPicture: true, disableRemotePlayback: true })
  video.setAttribute('aria-label', t('vid.msg'))
  for (const [type, listen] of listeners) video.addEventListener(type, () => void (vidStale() || listen()))
  video.addEventListener('play', () => (isRecording() ? video.pause() : hush(film)))
  return (VID_EL = video)
}

/** The player does not hold the video that is shown. */
export const vidStale = (): boolean => !stage.load?.url || VID_EL?.src !== stage.load.url
export const isPlaying = (): boolean => !vidStale() && !VID_EL!.paused && !VID_EL!.ended

/** Within a press: WebKit would let the player make no sound later. */
export function vidElUnlock(): void {
  if (!onWebKit() || VID_EL_UNLOCKED) return
  VID_EL_UNLOCKED = true
  try {
    playSilence(vidEl(), () => void (VID_EL_UNLOCKED = false))
  } catch {
    VID_EL_UNLOCKED = false
  }
}

/** It lets go of the bytes. */
export function vidElUnload(): void {
  if (stage.load) stage.load.url = null
  if (!VID_EL) return
  VID_EL.pause()
  if (!VID_EL.hasAttribute('src')) return
  VID_EL.removeAttribute('src')
  VID_EL.load()
}

export function vidPauseAll(): void {
  if (VID_EL && !VID_EL.paused) VID_EL.pause()
}

// ── Where it stands ──────────────────────────────────────────────────────────────────────────────────────────────

/** A recording tells its length only at its end: until then its sender's word counts. */
export function vidDur(): number {
  const own = vidStale() ? 0 : VID_EL!.duration
  return Number.isFinite(own) && own > 0 ? own : (stage.load?.src.dur() ?? 0)
}
/** The tile's number: the total never jumps. */
export const vidDurLabel = (): number => stage.load?.src.dur() || vidDur()

export function vidSeekTo(to: number): void {
  const dur = vidDur()
  if (vidStale() || !(dur > 0)) return
  VID_EL!.currentTime = Math.min(Math.max(0, to), Math.max(0, dur - 0.05))
}
export const vidSeekBy = (by: number): void => void (VID_EL && vidSeekTo(VID_EL.currentTime + by))
