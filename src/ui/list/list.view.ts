/** The list area: the people of the current view, repainted from the state as often as anybody likes. */
import { html, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { t } from '../../base/text.ts'
import { selectContact } from '../../contacts/index.ts'
import { openAddContact, openProfile } from '../../contacts/index.view.ts'
import { el } from '../../kit/index.view.ts'
import { isNarrow } from '../frame/layout.view.ts'
import { renderNav } from '../nav/bars.view.ts'
import { place } from '../nav/place.ts'
import { unreadChats } from '../nav/unread.ts'
import { people } from './people.ts'
import { contactRow } from './row.view.ts'

export function renderContacts(): void {
  const title = el('lTitleText')
  if (title) title.textContent = t(place.navTab === 'contacts' ? 'nav.contacts' : 'nav.chats')
  document.documentElement.dataset.navtab = place.navTab
  const list = el('contacts')
  if (list) render(peopleList(), list)
  paintTitle()
  renderNav()
}

function peopleList() {
  const { active } = people()
  const shown = place.navTab === 'chats' && isNarrow() ? active.filter(([, c]) => c.messages.length) : active
  return html`${repeat(shown, ([key]) => key, ([key, c]) => contactRow(key, c))}`
}

function paintTitle(): void {
  const unread = unreadChats()
  document.title = unread ? `(${unread}) ${t('title.unread', { n: unread })}` : 'Zelna'
}

export function wireList(): void {
  el('contacts')?.addEventListener('click', ({ target }) => {
    const key = (target as Element).closest<HTMLElement>('[data-k]')?.dataset.k
    if (key) selectContact(key)
  })
  for (const id of ['btnAdd', 'lTitleAdd']) el(id)?.addEventListener('click', () => openAddContact())
  for (const id of ['btnProfile', 'brandBtn']) el(id)?.addEventListener('click', () => openProfile())
}
