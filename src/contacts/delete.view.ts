/** Deleting a person: here only, or asking the other side to do the same first. */
import { device } from '../base/device.ts'
import { uiAlert } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, drawnText, el, openModal } from '../kit/index.view.ts'
import { SAVED_KEY, state } from '../state/state.ts'
import type { Contact, PeerKey } from '../state/types.ts'
import { mayChange } from '../vault/index.ts'
import { canDeleteForBoth, deleteContact, deleteForBoth, UNASKED } from './remove.ts'

/** How a question names the person. */
export const calledOf = (c: Contact): string => (c.name ? t('contact.quoted', { name: c.name }) : t('contact.defaultName'))

let delChoiceKey: PeerKey | null = null

export function openDeleteChoice(key: PeerKey): void {
  if (!mayChange('represent')) return
  const c = state.contacts[key]
  if (!c || key === SAVED_KEY) return
  delChoiceKey = key
  const both = canDeleteForBoth(key)
  el('delPrompt')!.textContent = t('del.choice_prompt', { name: calledOf(c) })
  el('delLocal')!.replaceChildren(...drawnText(t('del.local')))
  el('delBoth')!.replaceChildren(...drawnText(t('del.both')))
  for (const id of ['delBoth', 'delBothWarn']) el(id)!.hidden = !both
  el('delNoSession')!.hidden = both
  el('delIgnored')!.hidden = !c.blocked
  closeModal('mContact')
  openModal('mDelChoice')
}

/** The chosen person, once: a second press finds nobody. */
function take(): PeerKey | null {
  const key = delChoiceKey
  delChoiceKey = null
  closeModal('mDelChoice')
  return key !== null && state.contacts[key] ? key : null
}

async function both(): Promise<void> {
  const key = take()
  if (!key) return
  if (!canDeleteForBoth(key)) return deleteContact(key)
  if ((await deleteForBoth(key)) === 'asked') await uiAlert(t('al.delQueued'))
  else await tellUnasked()
}

/** Also at the next start, if the page went before anybody had read it. */
export async function tellUnasked(): Promise<void> {
  if (!device.isOn(UNASKED)) return
  await uiAlert(t('al.delUnsent'))
  device.remove(UNASKED)
}

export function wireDeleteChoice(): void {
  el('delLocal')!.addEventListener('click', () => {
    const key = take()
    if (key) deleteContact(key)
  })
  el('delBoth')!.addEventListener('click', () => void both())
}
