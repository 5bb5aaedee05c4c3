import { backupPassFlow } from './password.view.ts'
import type { BackupScreens } from './ports.ts'

/** The real screens, for `plugBackup`. */
export const realBackup: BackupScreens = { backupPassFlow }
