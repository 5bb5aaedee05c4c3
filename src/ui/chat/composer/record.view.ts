/** Where voice is offered. On a phone the send button records as long as there is nothing to send. */
import { t } from '../../../base/text.ts'
import { shownConversation } from '../../../chats/index.ts'
import { vibrateTick } from '../../../kit/index.ts'
import { el, isNarrow } from '../../../kit/index.view.ts'
import { offersVoice, prewarmVoice, voiceSent } from '../../../voice/index.ts'
import { startVoiceRec } from '../../../voice/index.view.ts'
import { armedForward } from '../forward/forward.ts'
import { sentCue } from './cue.view.ts'
import { lpEat } from './gesture-click.ts'

export const recordsNow = (): boolean => !!el('btnSend')?.classList.contains('rec')

/** `byHand`: the person typed, and feels that the button changed. */
export function syncComposerButtons(byHand = false): void {
  const button = el('btnSend')
  const offered = offersVoice(shownConversation())
  const rec = el('btnRec')
  if (!button || !rec) return
  rec.hidden = !offered
  if (offered) prewarmVoice()
  const wanted = offered && isNarrow() && !armedForward() && !el<HTMLTextAreaElement>('text')?.value.trim()
  if (wanted === recordsNow()) return
  button.classList.toggle('rec', wanted)
  const [title, label] = wanted ? ['composer.rec_title', 'composer.rec_aria'] : ['common.send', 'common.send']
  Object.assign(button.dataset, { i18nTitle: title, i18nAria: label })
  button.title = t(title!)
  button.setAttribute('aria-label', t(label!))
  if (byHand) vibrateTick()
}

export function wireRecord(): void {
  el('btnRec')?.addEventListener('click', () => {
    if (!lpEat()) void startVoiceRec()
  })
  voiceSent.on((key) => {
    if (shownConversation()?.key === key) sentCue()
  })
}
