/** The own address: the first thing a new person sees, and the way to be found ever after. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, copyText, el, openModal } from '../kit/index.view.ts'
import { openAddContact } from './add.view.ts'
import { myCardText, refreshMyCard } from './card.ts'

export function openProfile(options: { first?: boolean } = {}): void {
  el('mProfile')!.classList.toggle('pf-first', !!options.first)
  el('pfTitle')!.textContent = t(options.first ? 'profile.first' : 'nav.profile')
  refreshMyCard()
  el('myaddr')!.textContent = myCardText()
  openModal('mProfile')
}

export async function copyMyAddr(): Promise<void> {
  toast(t((await copyText(myCardText())) ? 'toast.copied' : 'contact.selectManually'))
}

export function wireProfile(): void {
  for (const id of ['copyAddr', 'pfCopy']) el(id)!.addEventListener('click', () => void copyMyAddr())
  el('pfAdd')!.addEventListener('click', () => {
    closeModal('mProfile')
    openAddContact()
  })
}
