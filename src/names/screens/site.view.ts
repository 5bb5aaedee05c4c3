/**
 * Before the site of a link opens that somebody else sent: which site it is, and what it will learn. The card stands beside the
 * chat on a wide screen, and does not react to the press that opened it.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { t } from '../../base/text.ts'
import { head, line, makeSheet, written, type Sheet } from './sheet.view.ts'
import { shownPath, siteCardArmed, siteCardView, SITE_CARD_ARMED_MS } from './site-card.ts'

const ID = 'mSiteLink'

interface Pending {
  name: string
  path: string
  canSignIn: boolean
  ticked: boolean
  at: number
  open(how: { login: boolean }): void
}

let sheet: Sheet
let pending: Pending | undefined

export function makeSiteCard(): void {
  sheet = makeSheet(ID, card, () => void (pending = undefined))
}

/** `open` is called at most once, and never for a card that was dismissed. */
export function openSiteCard(name: string, path: string, open: Pending['open'], canSignIn: boolean): void {
  const mine: Pending = pending = { name, path, canSignIn, ticked: false, at: Date.now(), open }
  sheet.open()
  sheet.paint()
  setTimeout(() => {
    if (mine === pending) sheet.paint()
  }, SITE_CARD_ARMED_MS)
}

function card(): TemplateResult {
  if (!pending) return html`<div class="card"></div>`
  const { name, path, canSignIn, ticked, at } = pending
  const { tickRow, warn, label, gets } = siteCardView(canSignIn, ticked)
  const isArmed = siteCardArmed(at, Date.now())
  return html`
    <div class="card">
      ${head(ID, t('site.about'))}
      <p class="claimed">${written(name)}</p>
      <p class="sub">${t('site.netMain')}</p>
      ${shownPath(path) ? html`<p class="mono path" dir="ltr">${shownPath(path)}</p>` : nothing}
      ${tickRow ? html`
        <div class="group"><label class="row">
          <span class="words"><span>${t('site.tick')}</span><span>${t('site.tickHint', { host: name })}</span></span>
          <input class="switch" type="checkbox" ?disabled=${!isArmed} .checked=${live(ticked)} @change=${(event: Event) => {
            pending!.ticked = (event.target as HTMLInputElement).checked
            sheet.paint()
          }}></label></div>
        <div class=${warn ? '' : 'reserved'} role="status">${line('warning', t('site.tickWarn'), 'warn')}</div>` : nothing}
      <section class="block"><h3 class="group-title">${t('site.gets')}</h3><p>${t(gets)}</p></section>
      <div class="actions foot"><button class="btn primary wide" type="button" ?disabled=${!isArmed} @click=${press}>${t(label)}</button></div>
    </div>`
}

function press(): void {
  if (!pending || !siteCardArmed(pending.at, Date.now())) return
  const { canSignIn, ticked, open } = pending
  pending = undefined
  sheet.close()
  open({ login: siteCardView(canSignIn, ticked).login })
}
