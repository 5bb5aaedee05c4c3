/** The note that plays, wherever the person is: below the head of the open conversation, or above the list's search. */
import { numberLang, t } from '../../base/text.ts'
import { caption, el, iconNode } from '../../kit/index.view.ts'
import { fmtDur } from '../../store/index.ts'
import { place, showDragged } from './card.view.ts'
import { cycleVoiceRate, endVoicePlayback, playerChanged, voicePauseToggle, voicePlay, voicePos, voiceRate, voiceSeek } from './player.ts'
import { wireScrub } from './scrub.view.ts'

const KEY_SECONDS = 5

const fmtRate = (rate: number): string => `${new Intl.NumberFormat(numberLang(), { maximumFractionDigits: 1 }).format(rate)}×`

export function updateMiniPlayer(): void {
  const player = el('miniPlay')
  if (!player) return
  const session = voicePlay()
  player.classList.toggle('show', !!session)
  player.hidden = !session
  if (!session) return
  miniPlayerDock(player)
  el('pmName')!.textContent = session.name()
  el('pmDur')!.textContent = fmtDur(Math.round(session.dur))
  el('pmPlay')!.replaceChildren(iconNode(session.paused ? 'play' : 'pause'))
  caption(el('pmPlay'), t(session.paused ? 'voice.play' : 'voice.pause'))
  const rate = el('pmRate')!
  rate.hidden = !session.speaker.keepsPitch
  rate.textContent = fmtRate(voiceRate())
  rate.classList.toggle('fast', voiceRate() !== 1)
  rate.title = t('voice.rateAria', { rate: fmtRate(voiceRate()) })
  rate.setAttribute('aria-label', rate.title)
}

function miniPlayerDock(player: HTMLElement): void {
  const head = el('chTop')
  const inChat = !!head?.offsetParent
  player.classList.toggle('inchat', inChat)
  if (inChat && player.parentElement !== head) head.append(player)
  else if (!inChat && player.nextElementSibling !== el('searchRow')) el('searchRow')?.before(player)
}

export function paintMini(): void {
  const session = voicePlay()
  if (!session) return
  const part = place()
  el('pmFill')!.style.width = el('pmThumb')!.style.insetInlineStart = `${part * 100}%`
  el('pmCur')!.textContent = fmtDur(Math.floor(part * session.dur))
  el('pmSeek')!.setAttribute('aria-valuenow', String(Math.round(part * 100)))
}

export function wireMini(): void {
  playerChanged.on(updateMiniPlayer)
  el('pmPlay')?.addEventListener('click', voicePauseToggle)
  el('pmClose')?.addEventListener('click', endVoicePlayback)
  el('pmRate')?.addEventListener('click', (event) => {
    event.stopPropagation()
    cycleVoiceRate()
  })
  const bar = el('pmSeek')
  if (!bar) return
  wireScrub(bar, {
    drags: () => !!voicePlay(),
    shown: showDragged,
    let: (part) => voiceSeek(part * (voicePlay()?.dur ?? 0)),
  })
  bar.addEventListener('keydown', ({ key }) => {
    const step = { ArrowLeft: -KEY_SECONDS, ArrowRight: KEY_SECONDS }[key]
    if (step) voiceSeek(voicePos() + step)
  })
}
