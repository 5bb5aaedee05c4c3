/** One chat in a list. What a peer wrote or is called is only ever set as text. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { LANG, t } from '../../base/text.ts'
import type { Face, RowLook } from '../../chats/index.ts'
import { personPicture } from '../../contacts/index.ts'
import { pictureOver } from '../../contacts/index.view.ts'
import { drawnLine, sign } from '../../kit/index.view.ts'
import { presenceInfo } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'
import { colorOf, initials, listTime, nameOf } from '../../store/index.ts'
import { unreadOf } from '../nav/unread.ts'
import { lastLine } from './last-line.ts'
import { lastMsgTs } from './order.ts'

/** A long list is repainted at every message: a row whose facts stayed the same is not even looked at. */
export function contactRow(key: PeerKey, c: Contact, { dim = false, stop = true }: RowLook = {}): unknown {
  const name = nameOf(c)
  const picture = personPicture(key)
  const presence = c.blocked || c.unknown ? '' : presenceInfo(c, key).cls
  const line = lastLine(c.messages)
  const time = listTime(lastMsgTs(c))
  const unread = unreadOf(c)
  const chosen = state.selected === key
  const { muted, verified, unknown, bot } = c
  const pinned = !!c.pinned
  return guard([LANG, key, dim, stop, chosen, name, picture, presence, line, time, unread, muted, verified, unknown, bot, pinned], () => html`
    <button class="row contact ${dim ? 'dim-row' : ''}" type="button" data-k=${key} tabindex=${stop ? 0 : -1}
      aria-current=${chosen ? 'true' : nothing}>
      ${face(name, { color: colorOf(c), picture, presence })}
      ${rowLines({
        title: html`
          ${bot ? html`<span class="bot-mark">${t('contact.bot')}</span>` : nothing}
          <bdi class="clip">${name}</bdi>
          ${verified ? sign('shield', t('contact.verifiedTitle')) : nothing}
          ${unknown ? html`<span class="stranger clip">• ${t('contact.unknown')}</span>` : nothing}`,
        time: dim ? '' : time,
        last: drawnLine(line),
        marks: dim ? sign('block', t('contact.ignoredTitle')) : html`
          ${muted ? sign('bell-off', t('toast.muted')) : nothing}
          ${unread ? html`<span class="badge ${muted ? 'calm' : ''}">${unread}<span class="spoken">${t('list.unread')}</span></span>`
            : pinned ? sign('pin', t('ctx.pinned')) : nothing}`,
      })}
    </button>`)
}

interface Lines {
  title: unknown
  time?: string
  last: unknown
  marks?: unknown
}

/** Who and when; below, what was said last and what it asks for. Each line leaves to its words what its end does not need. */
export const rowLines = ({ title, time = '', last, marks = nothing }: Lines): TemplateResult => html`
  <span class="words">
    <span class="title">${title}<time>${time}</time></span>
    <span class="under"><span class="clip" dir="auto">${last}</span><span class="marks">${marks}</span></span>
  </span>`

/** A circle with letters, or a picture over them. Whoever is here has a dot in its corner, which says so in words too: a colour alone does not. */
export function face(name: string, { color, picture, presence }: Face): TemplateResult {
  const here = presence === 'online' || presence === 'away' || presence === 'dnd' ? t(`presence.${presence}Lc`) : ''
  return html`
    <span class="avatar" style="--face:${color}"><span aria-hidden="true">${initials(name)}</span>${pictureOver(picture)}${
      here ? html`<i class="presence ${presence}" role="img" title=${here} aria-label=${here}></i>` : nothing}</span>`
}
