/** One chat in a list. What a peer wrote or is called is only ever set as text. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { t } from '../../base/text.ts'
import { icon, type IconName } from '../../kit/index.view.ts'
import { presenceInfo } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { colorOf, initials, listTime, nameOf } from '../../store/index.ts'
import { unreadOf } from '../nav/unread.ts'
import { lastMsgTs } from './people.ts'
import { previewText } from './preview.ts'

export interface RowLook {
  /** Of somebody who is ignored. */
  dim?: boolean
  /** In a long list one row alone is a stop of the Tab key, and arrows lead on. */
  stop?: boolean
}

export function contactRow(key: PeerKey, c: Contact, { dim = false, stop = true }: RowLook = {}): TemplateResult {
  const presence = c.blocked || c.unknown ? undefined : presenceInfo(c, key)
  return html`
    <button class="row contact ${dim ? 'dim-row' : ''}" type="button" data-k=${key} tabindex=${stop ? 0 : -1}
      aria-current=${state.selected === key ? 'true' : nothing}>
      ${face(colorOf(c), nameOf(c), presence?.cls)}
      <span class="words">
        <span class="title">${nameLine(c)}</span>
        <span class="clip">${previewLine(c)}</span>
      </span>
      ${dim ? html`<span class="meta">${sign('block', 'contact.ignoredTitle')}</span>` : rowMeta(c)}
    </button>`
}

/** A circle with letters; the dot in its corner is left out for everybody of whom nothing is known. */
export function face(color: string, name: string, presence?: string): TemplateResult {
  const dot = presence === 'online' || presence === 'away' || presence === 'dnd'
  return html`
    <span class="avatar" style="--face:${color}" aria-hidden="true">${initials(name)}${
      dot ? html`<i class="presence ${presence}"></i>` : nothing}</span>`
}

/** A mark that says in words what it means. */
function sign(name: IconName, key: string): TemplateResult {
  return html`<span class="sign" role="img" title=${t(key)} aria-label=${t(key)}>${icon(name)}</span>`
}

function nameLine(c: Contact): TemplateResult {
  return html`${c.bot ? html`<span class="bot-mark">${t('contact.bot')}</span>` : nothing}<bdi class="clip">${nameOf(c)}</bdi>${
    c.verified ? sign('shield', 'contact.verifiedTitle') : nothing}${
    c.unknown ? html`<span class="stranger">• ${t('contact.unknown')}</span>` : nothing}`
}

function previewLine(c: Contact): string {
  const last = c.messages.at(-1)
  if (!last) return t('prev.none')
  return (last.who === 'me' ? t('prev.you') : '') + previewText(last)
}

/** Always two lines: the row keeps its height, and the time its place. */
function rowMeta(c: Contact): TemplateResult {
  const unread = unreadOf(c)
  return html`
    <span class="meta">
      <time>${listTime(lastMsgTs(c))}</time>
      <span class="marks">
        ${c.muted ? sign('bell-off', 'toast.muted') : nothing}
        ${unread ? html`<span class="badge ${c.muted ? 'calm' : ''}">${unread}<span class="spoken">${t('list.unread')}</span></span>`
          : c.pinned ? sign('pin', 'ctx.pinned') : nothing}
      </span>
    </span>`
}
