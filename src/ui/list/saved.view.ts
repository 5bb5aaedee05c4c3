/** The chat with oneself stands above the people, as a row of its own or folded to a slim bar. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { t } from '../../base/text.ts'
import { previewText } from '../../chats/index.ts'
import { drawnLine, icon } from '../../kit/index.view.ts'
import { SAVED_KEY, state } from '../../state/state.ts'
import { rowLines } from './row.view.ts'

export function savedRow(foldable = true): TemplateResult {
  const last = state.contacts[SAVED_KEY]?.messages.at(-1)
  return html`
    <div class="saved-row">
      <button class="row contact" type="button" data-k=${SAVED_KEY} aria-current=${state.selected === SAVED_KEY ? 'true' : nothing}>
        <span class="avatar own" aria-hidden="true">${icon('bookmark')}</span>
        ${rowLines({
          title: html`<span class="clip">${t('menu.saved')}</span>`,
          last: drawnLine(last ? previewText(last) : t('presence.onlyYou')),
        })}
      </button>
      ${foldable
        ? html`<button class="iconbtn fold" type="button" data-act="foldSaved" title=${t('saved.hide')} aria-label=${t('saved.hide')}>${icon('down')}</button>`
        : nothing}
    </div>`
}

export function savedMinRow(): TemplateResult {
  return html`
    <button class="saved-bar" type="button" data-act="unfoldSaved" title=${t('saved.show')}>
      ${icon('down')}<span>${t('menu.saved')}</span>
    </button>`
}
