/** The strip above the chats of an account that nothing protects but the phone. It may be closed for as long as the app runs. */
import { html, render } from 'lit-html'
import { tabStore } from '../base/device.ts'
import { t } from '../base/text.ts'
import { el, icon, make } from '../kit/index.view.ts'
import { renderSecurityTab, securitySetup } from '../lock/index.view.ts'
import { run } from '../state/run.ts'
import { acctAged } from '../store/index.ts'
import { amSecondary, hasVault } from '../vault/index.ts'

const CLOSED = 'zelna_ks_bar'

const wanted = (): boolean => tabStore.get(CLOSED) !== '1' && run._stateLoaded && !run.locking && !run._wiped
  && !amSecondary() && !hasVault() && acctAged(true)

export function paintPasswordStrip(): void {
  if (!wanted()) return el('ksBar')?.remove()
  let strip = el('ksBar')
  if (!strip) {
    strip = make('div', 'banner')
    strip.id = 'ksBar'
    strip.setAttribute('role', 'status')
    el('savedPin')?.before(strip)
  }
  render(html`
    ${icon('lock')}
    <p class="words">${t('dev.pwBar')}</p>
    <button type="button" class="iconbtn" aria-label=${t('common.close')} @click=${close}>${icon('close')}</button>
    <div class="actions"><button type="button" class="btn" id="ksBarSet" @click=${setPassword}>${t('dev.pwBtn')}</button></div>`, strip)
}

function close(): void {
  tabStore.set(CLOSED, '1')
  paintPasswordStrip()
}

async function setPassword(): Promise<void> {
  await securitySetup()
  renderSecurityTab()
  paintPasswordStrip()
}
