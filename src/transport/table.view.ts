/** The overlay's relays, as text to edit. */
import { html, render } from 'lit-html'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { icon } from '../kit/index.view.ts'
import { sosRebindNet } from '../lock/index.ts'
import { bringUpAll, currentServersText } from '../net/index.ts'
import { forgetRefused } from './specs.ts'
import { effectiveYggRelays, yggTableEntries, yggTableStore } from './table.ts'

const field = (): HTMLTextAreaElement | null => document.querySelector('#yggRelays')

export const tableChanged = (): boolean => !!field() && field()!.value !== effectiveYggRelays()

export function saveTable(): void {
  yggTableStore(field()?.value ?? '')
  fillTable()
  sosRebindNet()
  forgetRefused()
  void bringUpAll(currentServersText())
  toast(t('toast.ygg_saved'))
}

export function fillTable(): void {
  const text = field()
  if (text) text.value = effectiveYggRelays()
  sayRefused()
}

/** While typing: a line without a certificate would silently carry nothing. */
function sayRefused(): void {
  const trouble = document.querySelector('#yggBad')
  if (!trouble) return
  const refused = yggTableEntries(field()?.value ?? '').filter(({ err }) => err)
  const addr = refused.map(({ id }) => id).join(', ')
  trouble.textContent = addr && t(refused.some(({ err }) => err === 'badcert') ? 'toast.ygg_badcert' : 'toast.ygg_nocert', { addr })
}

export function renderTable(place: HTMLElement): void {
  const isNew = !field()
  render(html`
    <details class="group fold" id="yggEditWrap">
      <summary class="row">${icon('relay')}<span class="words"><span>${t('set.ygg_edit')}</span></span>${icon('down')}</summary>
      <div class="engineform">
        <textarea class="field mono" id="yggRelays" rows="4" wrap="off" autocomplete="off" autocapitalize="off" autocorrect="off" spellcheck="false"
          aria-label=${t('set.ygg_edit')} aria-describedby="yggHint yggBad" @input=${sayRefused}></textarea>
        <p class="hint" id="yggHint">${t('set.ygg_relays_hint2')}</p>
        <p class="error" id="yggBad" role="status"></p>
        <button class="btn" id="yggSave" type="button" @click=${saveTable}>${t('set.save_ygg')}</button>
      </div>
    </details>`, place)
  if (isNew) fillTable()
}
