/**
 * The page inside the desktop shell. Loaded there alone: it takes the vault's file, draws the window's frame, and keeps the
 * tray and the page of one mind.
 */
import { addTexts } from '../base/text.ts'
import { desktop } from '../base/texts/late/desktop.ts'
import { plugRingShell } from '../calls/index.ts'
import { plugLock } from '../lock/index.ts'
import { plugShell } from '../net/index.ts'
import { plugNotices } from '../platform/index.ts'
import { plugVaultFile, shellFile } from '../vault/index.ts'
import { command, onLinux } from './commands.ts'
import { deskEngine } from './engine.ts'
import { initWindowChrome } from './frame.view.ts'
import { deskNotices } from './notices.ts'
import { initTraySync } from './tray.view.ts'

/** Before the stored record is looked for. */
export function enterDesktop(): void {
  addTexts(desktop)
  initWindowChrome()
  plugVaultFile(shellFile((operation, args) => command(`zelna_vault_${operation}`, args)))
  plugShell(deskEngine)
  plugNotices(deskNotices)
  plugRingShell({ linux: onLinux(), hasFocus: () => document.hasFocus(), command })
  // Releases that it stored would outlive the account.
  plugLock({ wipeShell: () => command('zelna_update_wipe') })
  initTraySync()
}
