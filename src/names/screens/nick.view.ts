/** A new username: the field, one line on how things stand, who may reach me, one button; then the bar, until it is there. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { t } from '../../base/text.ts'
import { el, icon } from '../../kit/index.view.ts'
import { namesState } from '../now.ts'
import type { OwnName, Reach } from '../types.ts'
import { Claim } from './claim.view.ts'
import { typedLabel } from './label.ts'
import { unreadEnd } from './lease.view.ts'
import { reachChoice } from './reach.view.ts'
import { shareRow } from './sheet.view.ts'

let claim: Claim
let reach: Reach | undefined
/** The button was pressed before that question was answered. */
let asked = false

export function makeNewNick(): void {
  claim = new Claim({ id: 'mNick', title: () => t('ns.nicks.new'), zone: () => 'nick', free: 'ns.freeHint.nick', terms, questions, done })
}

/** `label`: a name that is on its way already. */
export function openNick(label?: string): void {
  reach = namesState().requests ? 'accept' : undefined
  asked = false
  claim.open(label ? namesState().names.find((name) => name.zone === 'nick' && name.label === label) : unreadEnd('nicks'))
  const field = el<HTMLInputElement>('nickField')
  field?.focus()
  field?.select()
}

function terms(): { reach: Reach } | undefined {
  if (reach) return { reach }
  asked = true
  claim.sheet.paint()
  el('nickReach')!.scrollIntoView({ block: 'center', behavior: 'smooth' })
  el('nickReach')!.querySelector<HTMLElement>('input')!.focus()
  return undefined
}

const questions = (): TemplateResult => html`
  <p class="hint">${t(namesState().requests ? 'ns.nick.lead' : 'ns.nick.leadPlain')}</p>
  <div class="labelled">
    <label class="field at" dir="ltr"><span aria-hidden="true">@</span><input id="nickField" type="text" maxlength="80" autocomplete="off"
      autocapitalize="none" autocorrect="off" spellcheck="false" enterkeyhint="done" placeholder=${t('ns.nick.ph')} aria-label=${t('ns.nick.title')}
      aria-describedby="nickSaid" .value=${live(claim.text)} @input=${(event: Event) => claim.type((event.target as HTMLInputElement).value)}></label>
    <div id="nickSaid" role="status">${claim.standing()}</div>
    ${typedLabel(claim.text).upper ? html`<p class="hint">${t('ns.caseHint')}</p>` : nothing}
  </div>
  ${reachChoice('nickReach', reach, (next) => {
    reach = next
    asked = false
    claim.sheet.paint()
  }, asked)}
  ${reach === 'addr' ? html`<p class="hint">${t('ns.nick.addrWarn')}</p>` : nothing}`

const done = ({ label }: OwnName): TemplateResult => html`
  <div class="person">
    <span class="seal">${icon('check')}</span>
    <p class="claimed" role="status">${t('ns.done', { name: `@${label}` })}</p>
  </div>
  ${shareRow(`@${label}`)}
  <p class="hint">${t('ns.nick.notShared')}</p>
  <div class="actions foot"><button class="btn primary wide" type="button" data-close>${t('common.done')}</button></div>`
