/**
 * Whether this device can play a video. Only a picture on the screen says yes. Only proof that its format is the cause is
 * remembered; whatever else fails may be tried again.
 */
import { shell } from '../../base/shell.ts'
import { t } from '../../base/text.ts'
import { onWebKit } from '../../base/engine.ts'
import { isInstalled } from '../../kit/index.view.ts'
import type { DecoderQueries } from '../../media/index.ts'
import { answerFor, codecOf, refuse, repeats, sawPicture, type Refusal } from '../verdicts.ts'
import { vidLbMsg } from './card.view.ts'
import { isPlaying, vidEl, vidElUnload, vidStale } from './element.view.ts'
import { formatOf } from './format.ts'
import { flag, type Load } from './state.view.ts'

const VID_WD_STALL = 15_000
const WIDTH_MS = 1000
/** Seconds of sound without one picture. */
export const VID_WD_FRAMES = 3
/** Reasons that only a missing decoder has. */
const VID_CODEC_WHY = new Set(['codec', 'no-video-size', 'no-video', 'no-frames'])
const ON_WINDOWS = navigator.userAgent.includes('Windows NT')

interface Options {
  hard?: boolean
  pred?: boolean
  /** Final when it happens again soon. */
  esc?: boolean
}

export function vidCaps(): DecoderQueries {
  const queries = navigator.mediaCapabilities as MediaCapabilities | undefined
  return { canPlay: (type) => vidEl().canPlayType(type), info: queries ? (wanted) => queries.decodingInfo(wanted) : null, wk: onWebKit() }
}

// ── Signs of life ────────────────────────────────────────────────────────────────────────────────────────────────

const watchdogs: { stall?: ReturnType<typeof setTimeout>; width?: ReturnType<typeof setTimeout> } = {}

export function vidWdClear(): void {
  clearTimeout(watchdogs.stall)
  clearTimeout(watchdogs.width)
  delete watchdogs.stall
  delete watchdogs.width
}

/** One that runs is never begun anew. */
export function vidWdArm(load: Load, kind: 'stall' | 'width'): void {
  if (load.ok || watchdogs[kind]) return
  watchdogs[kind] = setTimeout(() => {
    delete watchdogs[kind]
    if (load.isOver || load.ok || !isPlaying()) return
    const video = vidEl()
    if (kind === 'width') {
      if (!video.videoWidth) vidNoplay(load, 'no-video-size', { hard: true })
    } else if (!document.hidden && (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !(video.currentTime > 0))) {
      vidNoplay(load, 'stall')
    }
  }, kind === 'stall' ? VID_WD_STALL : WIDTH_MS)
}

/** -1: this engine doesn't tell. */
export function vidDecFrames(): number {
  const video = vidEl() as HTMLVideoElement & { webkitDecodedFrameCount?: number }
  return video.webkitDecodedFrameCount ?? video.getVideoPlaybackQuality?.().totalVideoFrames ?? -1
}

/** A picture was shown. */
export function vidFrameOk(load: Load): void {
  if (load.ok || load.isOver || vidStale()) return
  load.ok = true
  vidWdClear()
  flag('vready', true)
  sawPicture(load.src)
}

// ── Judgement ────────────────────────────────────────────────────────────────────────────────────────────────────

/** The same error comes of a format and of bytes that could not be read just now. */
export function vidErrVerdict(load: Load, code: number): Options {
  if (code !== MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED || load.ok) return {}
  const answer = answerFor(load.src.fid())
  const said = vidEl().error?.message ?? ''
  const isFormat = answer === 'no' || (answer !== 'yes' && /DEMUXER_ERROR|NO_SUPPORTED_STREAMS/.test(said))
  return isFormat ? { hard: true } : { esc: true }
}

export function vidNoplay(load: Load, why: string, { hard = false, pred = false, esc = false }: Options = {}): void {
  if (load.isOver || load.failed) return
  const fid = load.src.fid()
  const isFinal = hard || (esc && repeats(fid))
  Object.assign(load, { failed: true, why })
  console.warn(`VID: cannot play here (${[why, codecOf(fid)?.vc, isFinal ? '' : 'soft'].filter(Boolean).join(' · ')})`)
  vidWdClear()
  vidElUnload()
  if (!isFinal) return vidLbMsg(load, t('vid.playFail'), { retry: true, save: true })
  const isCodec = VID_CODEC_WHY.has(why) || (['error 4', 'unsupported'].includes(why) && answerFor(fid) === 'no')
  const refusal: Refusal = { why, codec: isCodec, format: isCodec ? formatOf(fid, true) : '', pred }
  refuse(load.src, refusal)
  vidNoplayCard(load, refusal)
}

export function vidNoplayCard(load: Load, { codec, pred }: Refusal): void {
  if (load.isOver) return
  load.failed = true
  const fid = load.src.fid()
  const fmt = codec ? formatOf(fid) : ''
  const here = t(shell() || isInstalled() ? 'vid.hereApp' : 'vid.hereBrowser')
  vidLbMsg(load, fmt ? t('vid.cantPlayCodec', { fmt, here }) : t('vid.cantPlay', { here }), {
    ...(fmt && ON_WINDOWS && codecOf(fid)?.fam === 'hevc' && { note: t('vid.hevcWin') }), save: true, tryAnyway: pred,
  })
}
