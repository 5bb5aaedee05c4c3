/** A list without people leads to the first one. */
import { html, type TemplateResult } from 'lit-html'
import { t } from '../../base/text.ts'
import { icon, type IconName } from '../../kit/index.view.ts'

/** What the buttons inside a list do: `src/ui/controls/list-area.view.ts` holds the deeds. */
export type ListAction =
  | 'fav' | 'add' | 'profile' | 'status' | 'set' | 'storage' | 'about' | 'update' | 'contacts' | 'groups' | 'channels' | 'apps' | 'foldSaved' | 'unfoldSaved'

function empty(sign: IconName, title: string, body: string, ...actions: readonly TemplateResult[]): TemplateResult {
  return html`<div class="empty">${icon(sign)}<h2>${t(title)}</h2><p>${t(body)}</p>${actions}</div>`
}

const action = (name: ListAction, label: string, primary = false): TemplateResult =>
  html`<button class="btn ${primary ? 'primary' : ''}" type="button" data-act=${name}>${t(label)}</button>`

export const emptyChats = (): TemplateResult => empty(
  'chat', 'list.firstTitle', 'list.firstBody', action('add', 'contacts.add', true), action('profile', 'profile.my_addr'))

export const nobodyWroteYet = (): TemplateResult => empty('chat', 'list.quietTitle', 'list.quietBody', action('contacts', 'list.choose', true))

export const emptyContacts = (): TemplateResult => empty('people', 'list.nobodyTitle', 'list.nobodyBody', action('add', 'contacts.add', true))

export const noApps = (): TemplateResult => empty('apps', 'apps.empty', 'apps.emptyHint')

/** Groups and channels are begun by the plus alone. */
export const feedEmpty = (text: string): TemplateResult => html`<div class="empty feedempty"><p class="fe-t">${text}</p></div>`
