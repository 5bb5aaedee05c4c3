/** In the sheet of a person: every file that went between the two. */
import { html, render, type TemplateResult } from 'lit-html'
import { fmtSize } from '../base/sizes.ts'
import { t } from '../base/text.ts'
import { hhmm } from '../base/time.ts'
import { el, icon } from '../kit/index.view.ts'
import { saveFile } from '../media/index.view.ts'
import { state } from '../state/state.ts'
import type { Message, PeerKey } from '../state/types.ts'
import { collectContactFiles, fileExt, fmtDate, nameOf } from '../store/index.ts'

/** Raised by each painting: one that another overtook is dropped. */
let _ctFilesToken = 0

export async function renderContactFiles(key: PeerKey): Promise<void> {
  const list = el('ctFiles')
  if (!list) return
  const token = ++_ctFilesToken
  const count = el('ctFileCount')!
  count.textContent = ''
  render(html`<p class="hint">…</p>`, list)
  const files = await collectContactFiles(key)
  if (token !== _ctFilesToken) return
  count.textContent = files.length ? `(${files.length})` : ''
  render(files.length ? files.map((m) => fileRow(m, key)) : html`<p class="hint">${t('files.none')}</p>`, list)
}

function fileRow(m: Message, key: PeerKey): TemplateResult {
  const file = m.file!
  const way = t(m.who === 'me' ? 'files.sent' : 'files.recv')
  return html`
    <button class="row" type="button" title=${way} @click=${() => void saveFile(m, nameOf(state.contacts[key]))}>
      <span class="way" data-who=${m.who} role="img" aria-label=${way}>${icon('send')}</span>
      <span class="words">
        <bdi class="clip">${file.name || fileExt(file)}</bdi>
        <span>${fileExt(file).toUpperCase()} · ${fmtSize(file.size)} · ${hhmm(m.ts)}, ${fmtDate(m.ts)}</span>
      </span>
      ${icon('download')}
    </button>`
}
