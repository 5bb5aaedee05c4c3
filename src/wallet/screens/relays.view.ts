/** For people who run a relay: where its income goes. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { t } from '../../base/text.ts'
import { count, line } from '../../names/screens/index.view.ts'
import { button, codeBox, codeField, ending, failed, paint, pane, state, wallet } from './desk.view.ts'

export function relays(): TemplateResult {
  const bound = state().relays
  return html`
    <p class="hint">${t('ns.w2.relaysLead')}</p>
    ${bound ? line('check', t('ns.w2.relaysN', { n: count(bound) }), 'good') : nothing}
    ${step(bound)}
    <p class="error" role="alert">${pane.error}</p>`
}

/** The key stands here once and is kept nowhere: it belongs on paper. */
function step(bound: number): TemplateResult {
  const { made, about, code } = pane
  if (made) return html`${codeBox('ZELNA_REWARD_ADDR', made)}<p class="hint">${t('ns.w2.relayLine')}</p>`
  const create = (key: string): TemplateResult => ending(button(t('ns.w2.relayCreate'), () => void bind(key), 'primary', !key))
  if (about) return html`${codeBox(t('ns.w2.relayKeyTitle'), about)}${line('warning', t('ns.w2.relayKey'), 'warn')}${create(about)}`
  if (!bound) return ending(button(t('ns.w2.relayAdd'), () => {
    pane.about = wallet().relayKey()
    paint()
  }, 'primary'))
  return html`<h3>${t('ns.w2.relayMore')}</h3><p class="hint">${t('ns.w2.relayMoreHint')}</p>${codeField(t('ns.w2.relayKeyPh'))}${create(code.trim())}`
}

async function bind(key: string): Promise<void> {
  const mine = pane
  const answer = await wallet().relayAdd(key)
  if (mine !== pane) return
  if ('ok' in answer) Object.assign(mine, { made: answer.line, about: '', code: '' })
  else failed(answer)
  paint()
}
