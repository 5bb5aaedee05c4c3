/*
 * Shows how much room the stored content takes and wipes all of it on request. `wireStorage` ties
 * the buttons: one opens the dialog, one asks for confirmation, and only the confirming button
 * leads to `wipe`. The dialog opens at once with placeholders, and the sizes replace them when
 * `storageStats` has answered.
 */
import { messageOf } from '../../base/errors.ts'
import { markDirty, toast } from '../../base/screens.ts'
import { fmtSize } from '../../base/sizes.ts'
import { t } from '../../base/text.ts'
import { closeModal, el, make, openModal } from '../../kit/index.view.ts'
import { mayChange } from '../../vault/index.ts'
import { storageStats, wipeAllContent } from './content.ts'

function storageRow(label: string, bytes?: number): HTMLElement {
  const row = make('div', 'row')
  row.append(make('dt', 'words', t(label)), make('dd', 'value', bytes === undefined ? '…' : fmtSize(bytes)))
  return row
}

export async function openStorageModal(): Promise<void> {
  const rows = el('storageRows')!
  const fill = (total?: number, files?: number, arch?: number, vault?: number): void => rows.replaceChildren(
    storageRow('storage.total', total), storageRow('storage.files', files), storageRow('storage.history', arch),
    storageRow('storage.account', vault),
  )
  fill()
  openModal('mStorage')
  const { total, files, arch, vault } = await storageStats()
  // Counting takes a while, and the dialog may have been closed meanwhile; the sizes are then
  // dropped.
  if (el('mStorage')!.classList.contains('show')) fill(total, files, arch, vault)
}

async function wipe(): Promise<void> {
  closeModal('mStorageConfirm')
  closeModal('mStorage')
  if (!mayChange()) return
  const gone = await wipeAllContent().catch((error: unknown) => {
    console.warn('Zelna: not all content was wiped:', messageOf(error))
    return false
  })
  // Also after a failure, because a part of the content may already be gone.
  markDirty('contacts', 'chat')
  toast(t(gone ? 'storage.done' : 'storage.unproven'))
}

export function wireStorage(): void {
  el('setStorage')?.addEventListener('click', () => void openStorageModal())
  el('storageClear')?.addEventListener('click', () => openModal('mStorageConfirm'))
  const yes = el<HTMLButtonElement>('storageYes')
  yes?.addEventListener('click', () => {
    // Stays disabled until `wipe` has settled, so that a second click cannot start another wipe
    // beside the first.
    yes.disabled = true
    void wipe().finally(() => (yes.disabled = false))
  })
}
