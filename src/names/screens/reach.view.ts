/** Who may reach the owner of a username. Nothing shows an address unasked. */
import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { t } from '../../base/text.ts'
import { namesState } from '../now.ts'
import type { Reach } from '../types.ts'

const CHOICES: readonly (readonly [Reach, title: string, meaning: string])[] = [
  ['accept', 'ns.nick.reachReq', 'ns.nick.reachReqSub'],
  ['addr', 'ns.nick.reachAddr', 'ns.nick.reachAddrSub'],
  ['ignore', 'ns.nick.reachNone', 'ns.nick.reachNoneSub'],
]

/** `where` names the question among others on the page. */
export function reachChoice(where: string, chosen: Reach | undefined, choose: (reach: Reach) => void, asked = false): TemplateResult {
  const offered = CHOICES.filter(([reach]) => reach !== 'accept' || namesState().requests || chosen === 'accept')
  return html`
    <section class="block" id=${where}>
      <h3 class="group-title ${asked ? 'asked' : ''}" id="${where}Title">${t('ns.nick.reach')}</h3>
      <div class="group" role="radiogroup" aria-labelledby="${where}Title">
        ${offered.map(([reach, title, meaning]) => html`
          <div class="row"><label class="pick">
            <input class="radio" type="radio" name=${where} value=${reach} .checked=${live(reach === chosen)} @change=${() => choose(reach)}>
            <span class="words"><span>${t(title)}</span><span>${t(meaning)}</span></span></label></div>`)}
      </div>
    </section>`
}
