/** The sheet of the open chat's person: their name here, their address to pass on, and what can be done about them. */
import { toast, uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { chatScreen } from '../chats/index.ts'
import { closeModal, copyText, el, openModal, showText } from '../kit/index.view.ts'
import { presenceInfo } from '../messaging/index.ts'
import { SAVED_KEY, state } from '../state/state.ts'
import type { Contact, PeerKey } from '../state/types.ts'
import { cardOf, colorOf, initials, nameOf } from '../store/index.ts'
import { setCopyHint, showCopied, wireAddressBox } from './address-box.view.ts'
import { avSyncContactCard, wireContactPhotos } from './avatars/card.view.ts'
import { paintPicture } from './avatars/face.view.ts'
import { personPicture } from './avatars/faces.ts'
import { pictureChanged } from './avatars/stored.ts'
import { calledOf, openDeleteChoice } from './delete.view.ts'
import { renderContactFiles } from './files.view.ts'
import { blockContact, changeable, renameContact, unblockContact } from './flags.ts'
import { nameScreens } from './ports.ts'
import { clearChat } from './remove.ts'

/**
 * Whose sheet it is, from its opening on: a notice may open another chat behind it, and nobody else may be renamed or
 * deleted for that.
 */
let shown: PeerKey | null = null

function person(): [PeerKey, Contact] | undefined {
  const c = shown === null ? undefined : state.contacts[shown]
  return shown !== null && c ? [shown, c] : undefined
}

/** For the open chat; the notes to oneself have none. */
export function openContact({ rename = false } = {}): void {
  shown = state.selected === SAVED_KEY ? null : state.selected
  const [key, c] = person() ?? []
  if (!key || !c) return
  paintFace(key, c)
  el<HTMLInputElement>('ctName')!.value = c.name
  el('ctBotBadge')!.hidden = !c.bot
  el('ctAddr')!.textContent = cardOf(c)
  el('ctVia')!.textContent = nameScreens.linesOf(key).join('\n')
  setCopyHint('ctCopyHint')
  showText(el('ctBlockText')!, c.blocked ? 'contact.blockToggleUnblock' : 'contact.blockToggleBlock')
  openModal('mContact')
  void renderContactFiles(key)
  if (rename) el('ctName')!.focus()
}

function paintFace(key: PeerKey, c: Contact): void {
  const { cls, label } = presenceInfo(c, key)
  el('ctAvp')!.style.setProperty('--face', colorOf(c))
  el('ctAvatar')!.textContent = initials(nameOf(c))
  paintPicture(el('ctAvp'), personPicture(key))
  avSyncContactCard(key)
  const dot = el('ctPresence')!
  dot.className = `presence ${cls}`
  dot.hidden = !['online', 'away', 'dnd'].includes(cls) || !!c.blocked || !!c.unknown
  el('ctSeen')!.textContent = label
}

async function copyContactAddr(): Promise<void> {
  const [, c] = person() ?? []
  if (c) showCopied('ctCopyHint', await copyText(cardOf(c)))
}

function rename(): void {
  const [key, c] = person() ?? []
  const field = el<HTMLInputElement>('ctName')!
  if (!key || !c) return
  renameContact(key, field.value)
  field.value = c.name
  paintFace(key, c)
}

async function toggleBlock(): Promise<void> {
  const [key, c] = person() ?? []
  if (!key || !c || !changeable(key)) return
  closeModal('mContact')
  if (c.blocked) unblockContact(key)
  else if (await uiConfirm(t('cf.blockContact', { name: calledOf(c) }), { danger: true, ok: t('banner.ignore') })) blockContact(key)
}

async function clear(): Promise<void> {
  const [key, c] = person() ?? []
  if (!key || !c || !changeable(key)) return
  if (!(await uiConfirm(t('chat.clearConfirm', { name: calledOf(c) }), { danger: true, ok: t('common.clear') }))) return
  closeModal('mContact')
  toast(t((await clearChat(key, false)).isGone ? 'toast.chatCleared' : 'toast.clearUnproven'))
}

export function wireContactSheet(): void {
  const name = el('ctName')!
  name.addEventListener('change', rename)
  // What was typed is kept when the field loses the focus.
  name.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    closeModal('mContact')
  })
  wireContactPhotos(() => shown)
  pictureChanged.on((key) => {
    const [open, c] = person() ?? []
    if (open && c && key === open) paintFace(open, c)
  })
  wireAddressBox('ctCopyAddr', copyContactAddr)
  el('ctShare')!.addEventListener('click', () => {
    const [, c] = person() ?? []
    if (!c) return
    closeModal('mContact')
    chatScreen().share(cardOf(c), nameOf(c))
  })
  el('ctBlock')!.addEventListener('click', () => void toggleBlock())
  el('ctClear')!.addEventListener('click', () => void clear())
  el('ctDelete')!.addEventListener('click', () => shown && openDeleteChoice(shown))
}
