/** The strip below the head: what to do with a stranger, the way back for somebody who is ignored, and a name for who has none. */
import { t } from '../../base/text.ts'
import { paintBanner } from '../../chats/index.view.ts'
import { blockContact, unblockContact } from '../../contacts/index.ts'
import { addFromUnknown, openContact } from '../../contacts/index.view.ts'
import { applyI18n, drawnText, iconNode, make } from '../../kit/index.view.ts'
import type { Contact, PeerKey } from '../../state/types.ts'

/** Before the first message the empty chat offers it. */
export const isNameless = (c: Contact): boolean => !c.name && !c.bot && !c.saved && c.messages.length > 0

export function renderChatBanner(c: Contact, key: PeerKey): void {
  const kind = c.blocked ? 'blocked' : c.unknown ? 'unknown' : isNameless(c) ? 'nameless' : ''
  const facts = [kind, key, c.viaNick ?? '', t('banner.add')].join(' ')
  paintBanner(facts, () => (kind === 'blocked' ? blocked(key) : kind === 'unknown' ? unknown(c, key) : kind ? nameless() : []))
}

function blocked(key: PeerKey): Node[] {
  return [...drawnText(t('banner.blocked'), 'words'), actions(['bnUnblock', 'banner.unblock', () => unblockContact(key)])]
}

/** Whoever answered a stranger was never asked; in groups and calls they would stay a row of letters. */
const nameless = (): Node[] => [actions(['bnName', 'chat.giveName', () => openContact({ rename: true })])]

function unknown(c: Contact, key: PeerKey): Node[] {
  const text = make('p', 'words')
  const question = make('span')
  // The client's own text, the one row with a bold word in it.
  question.dataset.i18nHtml = 'banner.unknownSender'
  text.append(question)
  applyI18n(text)
  if (c.viaNick) text.append(make('small', '', t('ct.viaNick', { nick: c.viaNick.replace(/^@/, '') })))
  // An answer shows the own photo only to those who asked by a username.
  text.append(make('small', '', t(c.viaNick ? 'banner.nickAvNote' : 'banner.unknownAvNote')))
  return [
    iconNode('person'), text,
    actions(['bnIgnore', 'banner.ignore', () => blockContact(key)], ['bnAdd', 'banner.add', () => addFromUnknown(key)]),
  ]
}

function actions(...buttons: [id: string, key: string, action: () => void][]): HTMLElement {
  const row = make('div', 'actions')
  row.append(...buttons.map(([id, key, action]) => {
    const button = make('button', 'btn', t(key))
    button.type = 'button'
    button.id = id
    button.addEventListener('click', action)
    return button
  }))
  return row
}
