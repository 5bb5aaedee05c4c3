/** Whatever takes the account out of this device or into it. Loaded late. */
import { addTexts } from '../base/text.ts'
import { backup } from '../base/texts/late/backup.ts'
import { el } from '../kit/index.view.ts'
import { wireMove } from './move/move.view.ts'
import { backupPassFlow } from './password.view.ts'
import { plugBackup } from './ports.ts'
import { realProgress } from './progress.view.ts'

export { exportAccount } from './exporting/export.view.ts'
export { importAccountFile } from './importing/container.ts'
export { exportAccountOptical, importAccountOptical, reactivate } from './move/move.view.ts'

export function wire(): void {
  addTexts(backup)
  plugBackup({
    backupPassFlow,
    transferOpen: () => !!el('mTransfer')?.classList.contains('show'),
    reload: () => location.reload(),
    progress: realProgress,
  })
  wireMove()
}
