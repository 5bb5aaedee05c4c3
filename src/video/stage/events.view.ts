/** What the player tells while a video is shown. */
import { vidLbCtr, vidLbSync, vidLbSyncTime } from './bar.view.ts'
import { isPlaying, onVideo, vidEl } from './element.view.ts'
import { vidIdleArm, vidIdleWake } from './idle.view.ts'
import { vidMediaSession } from './lock-screen.view.ts'
import { flag, stage } from './state.view.ts'
import { isTimeForStill, vidLearnPoster } from './still.view.ts'
import { VID_WD_FRAMES, vidDecFrames, vidErrVerdict, vidFrameOk, vidNoplay, vidWdArm, vidWdClear } from './verdict.view.ts'

/** An engine without news of single pictures: it moved on, and has a size. */
const MOVED_S = 0.3

export function wireElement(): void {
  onVideo('loadedmetadata', vidOnMeta)
  onVideo('durationchange', vidLbSync)
  onVideo('volumechange', vidLbSync)
  onVideo('loadeddata', () => void (vidEl().videoWidth && flag('vready', true)))
  onVideo('timeupdate', vidOnTime)
  onVideo('playing', vidOnPlaying)
  onVideo('pause', vidOnPause)
  onVideo('ended', vidOnPause)
  onVideo('error', () => {
    const code = vidEl().error?.code ?? 0
    vidNoplay(stage.load!, `error ${code || '?'}`, vidErrVerdict(stage.load!, code))
  })
}

function vidOnMeta(): void {
  const load = stage.load!
  const { videoWidth: w, videoHeight: h, duration } = vidEl()
  if (!load.learned) {
    load.learned = true
    load.src.learn({ w, h, dur: Number.isFinite(duration) ? duration : 0 })
  }
  vidWdArm(load, 'width')
  vidLbSync()
}

function vidOnTime(): void {
  const load = stage.load!
  const video = vidEl()
  if (!('requestVideoFrameCallback' in video) && (video as HTMLVideoElement).currentTime > MOVED_S && (video as HTMLVideoElement).videoWidth) vidFrameOk(load)
  if (!load.ok && video.currentTime >= VID_WD_FRAMES && !document.hidden && isPlaying() && vidDecFrames() === 0) {
    return vidNoplay(load, 'no-frames', { hard: !video.videoWidth })
  }
  if (isTimeForStill(load)) vidLearnPoster(load)
  vidLbSyncTime(video.currentTime)
}

function vidOnPlaying(): void {
  flag('vplaying', true)
  vidLbCtr('')
  vidWdArm(stage.load!, 'stall')
  vidWdArm(stage.load!, 'width')
  vidMediaSession(true)
  vidLbSync()
  vidIdleArm()
}

/** After its end the last picture stays. */
function vidOnPause(): void {
  const load = stage.load!
  const video = vidEl()
  if (video.ended && !load.ok && !video.videoWidth) return vidNoplay(load, 'no-video', { hard: true })
  vidWdClear()
  flag('vplaying', false)
  vidLbCtr('play')
  vidMediaSession(true)
  vidLbSync()
  vidIdleWake()
}
