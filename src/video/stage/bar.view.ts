/** The controls below a video. */
import { t } from '../../base/text.ts'
import { caption, iconButton, iconNode, make, type IconName } from '../../kit/index.view.ts'
import { vidFmtDur } from '../times.ts'
import { isPlaying, vidDur, vidDurLabel, vidEl, vidSeekTo, vidStale } from './element.view.ts'
import { vidFsOk, vidFsToggle } from './full.view.ts'
import { stage, type Parts } from './state.view.ts'

const STEPS = 1000
const NO_TOTAL = '–:––'

type Bar = Pick<Parts, 'bar' | 'play' | 'current' | 'seek' | 'total' | 'mute' | 'full'>

export function bar(toggle: () => void): Bar {
  const row = make('div', 'vbar')
  const play = iconButton('play', t('common.play'), toggle)
  const current = make('span', 'vtime', vidFmtDur(0))
  const seek = slider()
  const total = make('span', 'vtime', NO_TOTAL)
  const mute = iconButton('sound', t('vid.mute'), vidMuteToggle)
  const full = vidFsOk() ? iconButton('expand', t('vid.fullscreen'), vidFsToggle) : undefined
  for (const time of [current, total]) time.setAttribute('aria-hidden', 'true')
  row.append(play, current, seek, total, mute, ...(full ? [full] : []))
  row.addEventListener('click', (event) => event.stopPropagation())
  return { bar: row, play, current, seek, total, mute, ...(full && { full }) }
}

function slider(): HTMLInputElement {
  const seek = make('input', 'vseek')
  Object.assign(seek, { type: 'range', min: '0', max: String(STEPS), step: '1', value: '0', disabled: true })
  seek.setAttribute('aria-label', t('vid.seek'))
  const wanted = (): number => (Number(seek.value) / STEPS) * vidDur()
  seek.addEventListener('input', () => {
    if (vidStale()) return
    stage.load!.seeking = true
    const video = vidEl()
    // Roughly while it is dragged, exactly where it is let go.
    if ('fastSeek' in video) video.fastSeek(wanted())
    else vidSeekTo(wanted())
    vidLbSyncTime(wanted())
  })
  // Who drags it back to where it was changes nothing, but lets go all the same.
  for (const end of ['change', 'pointerup', 'pointercancel']) {
    seek.addEventListener(end, () => {
      if (!stage.load?.seeking) return
      stage.load.seeking = false
      vidSeekTo(wanted())
    })
  }
  return seek
}

export function vidMuteToggle(): void {
  const video = vidEl()
  video.muted = !video.muted
  vidLbSync()
}

export function vidLbSync(): void {
  const parts = stage.parts
  if (!parts || !stage.load) return
  look(parts.play, isPlaying() ? 'pause' : 'play', t(isPlaying() ? 'vid.pause' : 'common.play'))
  const { muted } = vidEl()
  look(parts.mute, muted ? 'muted' : 'sound', t(muted ? 'vid.unmute' : 'vid.mute'))
  if (parts.full) caption(parts.full, t(document.fullscreenElement ? 'vid.exitFullscreen' : 'vid.fullscreen'))
  parts.seek.disabled = vidStale() || !(vidDur() > 0)
  const total = vidDurLabel()
  parts.total.textContent = total > 0 ? vidFmtDur(total) : NO_TOTAL
  vidLbSyncTime(vidStale() ? 0 : vidEl().currentTime)
}

function look(button: HTMLElement, name: IconName, label: string): void {
  if (button.dataset.glyph !== name) button.replaceChildren(iconNode(name))
  button.dataset.glyph = name
  caption(button, label)
}

export function vidLbSyncTime(at: number): void {
  const parts = stage.parts
  if (!parts) return
  const dur = vidDur()
  const total = vidDurLabel()
  // It ends on its total, not a second short of it.
  const isAtEnd = total > 0 && !vidStale() && (vidEl().ended || (dur > 0 && at >= dur - 0.15))
  parts.current.textContent = vidFmtDur(isAtEnd ? total : at)
  if (!stage.load?.seeking) parts.seek.value = String(dur > 0 ? Math.min(STEPS, Math.max(0, Math.round((at / dur) * STEPS))) : 0)
  parts.seek.style.setProperty('--at', String(Number(parts.seek.value) / STEPS))
  parts.seek.setAttribute('aria-valuetext', t('vid.pos', { cur: parts.current.textContent, dur: parts.total.textContent! }))
}

/** The large button in the middle: to be pressed, filling up, or away. */
export function vidLbCtr(mode: 'play' | 'prep' | '', part = 0): void {
  const centre = stage.parts?.centre
  if (!centre) return
  centre.dataset.mode = mode
  centre.hidden = !mode
  centre.style.setProperty('--p', String(part))
  caption(centre, t(mode === 'prep' ? 'vid.loading' : 'common.play'))
}
