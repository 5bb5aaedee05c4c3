import { lateRoom } from '../base/late.ts'
import { t } from '../base/text.ts'
import { closeModal, el, openModal } from '../kit/index.view.ts'
import { freshEmpty } from '../store/index.ts'
import { amSecondary, migratedChanged } from '../vault/index.ts'
import { copying, exportAccount } from './late.view.ts'
import { updateMigratedBanner } from './move/banner.view.ts'

// Reminders wait for a quiet moment anyway.
lateRoom(() => import('./reminders/card.view.ts'))

/** For somebody who has an account on another device already, or a copy of the one that this phone has lost. */
export function openTransfer(restore = false): void {
  const path = ['set.title', 'set.tab.acc', 'set.export_file'].map((key) => t(key)).join(' → ')
  el('xfHint')!.textContent = t(restore ? 'xfer.hintKs' : 'xfer.hint', { path })
  closeModal('mProfile')
  openModal('mTransfer')
}

/** The way out of a new account, as long as nothing would be lost by it. */
function showHaveAccount(): void {
  el('pfHaveAcc')!.hidden = !freshEmpty() || amSecondary()
}

export function wireBackup(): void {
  const file = el<HTMLInputElement>('importFile')!
  for (const id of ['btnImport', 'xfPick']) el(id)!.addEventListener('click', () => file.click())
  file.addEventListener('change', () => {
    const chosen = file.files?.[0]
    // So that the same file, chosen again, is heard of again.
    file.value = ''
    void copying.enter((room) => room.importAccountFile(chosen))
  })
  el('btnExport')!.addEventListener('click', () => void exportAccount())
  el('btnMoveOut')!.addEventListener('click', () => void copying.enter((room) => room.exportAccountOptical()))
  el('btnMoveIn')!.addEventListener('click', () => void copying.enter((room) => room.importAccountOptical()))
  el('migReactivate')!.addEventListener('click', () => void copying.enter((room) => room.reactivate()))
  // Another device may have the account now: a relay says so before anything late is here.
  migratedChanged.on(updateMigratedBanner)
  updateMigratedBanner()
  el('pfHaveAcc')!.addEventListener('click', () => openTransfer())
  // Whoever opens their profile looks at the account as it stands now.
  new MutationObserver(showHaveAccount).observe(el('mProfile')!, { attributeFilter: ['class'] })
  showHaveAccount()
}
