/** One chat in a list. What a peer wrote or is called is only ever set as text. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { t } from '../../base/text.ts'
import { icon } from '../../kit/index.view.ts'
import { presenceInfo } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { colorOf, initials, listTime, nameOf } from '../../store/index.ts'
import { unreadOf } from '../nav/unread.ts'
import { lastMsgTs } from './people.ts'
import { previewText } from './preview.ts'

export function contactRow(key: PeerKey, c: Contact, dim = false): TemplateResult {
  const chosen = state.selected === key
  return html`
    <button class="row contact ${dim ? 'dimmed' : ''}" type="button" data-k=${key} aria-current=${chosen ? 'true' : nothing}>
      ${face(key, c)}
      <span class="words">
        <span class="title"><bdi class="clip">${nameOf(c)}</bdi></span>
        <span class="clip">${previewLine(c)}</span>
      </span>
      ${meta(c)}
    </button>`
}

export function face(key: PeerKey, c: Contact): TemplateResult {
  const quiet = c.blocked || c.unknown
  const { cls, label } = quiet ? { cls: '', label: '' } : presenceInfo(c, key)
  const seen = cls === 'online' || cls === 'away' || cls === 'dnd'
  return html`<span class="avatar" style="--face:${colorOf(c)}" aria-hidden="true" title=${label}>${initials(nameOf(c))}${
    seen ? html`<i class="presence ${cls}"></i>` : nothing}</span>`
}

function previewLine(c: Contact): string {
  const last = c.messages.at(-1)
  if (!last) return t('prev.none')
  return (last.who === 'me' ? t('prev.you') : '') + previewText(last)
}

function meta(c: Contact): TemplateResult {
  const unread = unreadOf(c)
  return html`<span class="meta">
    <time>${listTime(lastMsgTs(c))}</time>
    <span>${c.muted ? icon('bell-off') : nothing}${unread ? html`<span class="badge">${unread}</span>` : c.pinned ? icon('pin') : nothing}</span>
  </span>`
}
