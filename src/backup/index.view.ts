import { el } from '../kit/index.view.ts'
import { backupPassFlow } from './password.view.ts'
import type { BackupScreens } from './ports.ts'
import { realProgress } from './progress.view.ts'

export { wireMove } from './move/move.view.ts'

/** The real screens, for `plugBackup`. */
export const realBackup: Partial<BackupScreens> = {
  backupPassFlow,
  transferOpen: () => !!el('mTransfer')?.classList.contains('show'),
  reload: () => location.reload(),
  progress: realProgress,
}

export { exportAccount } from './exporting/export.view.ts'
export { bkCardArm } from './reminders/card.view.ts'
export { openTransfer, wireBackup } from './wire.view.ts'
