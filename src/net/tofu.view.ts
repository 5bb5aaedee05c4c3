import { html, render } from 'lit-html'
import { t } from '../base/text.ts'
import { applyI18n, el } from '../kit/index.view.ts'
import { acceptServerKey, keyFp, tofuKeyChanged } from './servers.ts'

/**
 * The build names another key for the main relay than the one this device trusts. It goes on with the trusted key; only
 * the person can take the new one. Once a load, and again on the next as long as the keys differ.
 */
export function tofuBanner(): void {
  if (!tofuKeyChanged || el('tofuWarn')) return
  const banner = document.createElement('div')
  banner.id = 'tofuWarn'
  banner.className = 'netwarn'
  banner.setAttribute('role', 'alert')
  const fingerprints = { pinned: keyFp(tofuKeyChanged.pinned), cur: keyFp(tofuKeyChanged.cur) }
  const accept = () => {
    acceptServerKey()
    location.reload()
  }
  // The words are markup of our own table; the fingerprints come from outside and stay text.
  render(html`
    <p data-i18n-html="tofu.body"></p>
    <p class="fingerprints">${t('tofu.fps', fingerprints)}</p>
    <div class="actions">
      <button type="button" class="btn" id="tofuDismiss" data-i18n="rel.dismiss" @click=${() => banner.remove()}></button>
      <button type="button" class="btn" id="tofuAccept" data-i18n="tofu.accept" @click=${accept}></button>
    </div>`, banner)
  applyI18n(banner)
  document.body.append(banner)
}
