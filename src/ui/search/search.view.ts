/** One field finds people and what they wrote. Its results lie over the list for as long as the field holds a query. */
import { html, nothing, render, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { t } from '../../base/text.ts'
import { hhmm } from '../../base/time.ts'
import { openConversation } from '../../chats/index.ts'
import { el, icon } from '../../kit/index.view.ts'
import { nameWay } from '../../names/index.view.ts'
import type { ConversationKey } from '../../state/types.ts'
import { jumpToMessage } from '../chat/log/log.view.ts'
import { face } from '../list/row.view.ts'
import { _searchSnippet, findByName, findMessages, type MessageHit } from './find.ts'

export function renderSearch(query: string): void {
  const results = el('searchResults')
  if (!results) return
  const chats = findByName(query)
  const messages = findMessages(query)
  const way = nameWay(query)
  cover(true)
  render(html`${chats.length || messages.length || way
    ? html`
      ${chats.length ? section('search.contacts', repeat(chats, ({ key }) => key, (chat) => chat.row())) : nothing}
      ${messages.length ? section('search.messages', repeat(messages, ({ m }) => m.id, (hit) => messageRow(hit, query))) : nothing}
      ${way ? html`<h2 class="list-head">${way.where}</h2><button class="row" type="button" id="searchName" @click=${way.go}>
        <span class="tile" style="--hue:275">${icon(way.icon)}</span><span class="words"><span>${way.label}</span></span>${icon('chevron')}</button>` : nothing}`
    : html`<div class="empty">${icon('search')}<p>${t('search.nothing')}</p></div>`}<p class="search-reach">${t('search.newestOnly')}</p>`, results)
  const said = el('searchSaid')
  const count = chats.length + messages.length
  if (said) said.textContent = count ? t('search.found', { n: count }) : t('search.nothing')
  // The best hits come first, wherever the list under them was left.
  el('sideScroll')!.scrollTop = 0
}

const section = (title: string, rows: unknown): TemplateResult => html`<h2 class="list-head">${t(title)}</h2>${rows}`

function messageRow({ chat, m, text }: MessageHit, query: string): TemplateResult {
  return html`
    <button class="row contact found" type="button" data-k=${chat.key} data-mid=${m.id}>
      ${face(chat.title, chat.face)}
      <span class="words">
        <span class="title"><bdi class="clip">${chat.title}</bdi><time>${m.post?.late ? '' : hhmm(m.ts)}</time></span>
        <span dir="auto">${_searchSnippet(text, query)}</span>
      </span>
    </button>`
}

export function _clearSearchOverlay(): void {
  cover(false)
  const results = el('searchResults')
  if (results) render(nothing, results)
  el('searchSaid')?.replaceChildren()
}

function cover(on: boolean): void {
  for (const id of ['savedPin', 'contacts']) el(id)?.toggleAttribute('hidden', on)
  el('searchResults')?.toggleAttribute('hidden', !on)
}

/** Empties the field too. Whoever goes somewhere else calls it. */
export function endSearch(): void {
  const field = el<HTMLInputElement>('search')
  if (field) field.value = ''
  _clearSearchOverlay()
}

/** A chat opens, from wherever: the results give the list back. */
export function _exitSearchIfOpen(): void {
  if (el('searchResults')?.hidden === false) endSearch()
}

/** Opens the chat of a found message and brings the message into view. */
export function openAndJump(key: ConversationKey, id?: string, focus = false): void {
  endSearch()
  openConversation(key)
  // The phone's layout brings the chat in with the next frame, and only then there is something to scroll.
  if (id) requestAnimationFrame(() => jumpToMessage(id, { focus }))
}
