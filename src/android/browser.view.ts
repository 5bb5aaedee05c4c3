/**
 * The page's window is a browser with pieces missing. What the phone has instead goes behind the names that browsers have for
 * it, so that no feature needs to know where it runs.
 */
import { toast } from '../base/screens.ts'
import { shellOffers } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { plugSaveRefusal } from '../media/index.view.ts'
import { lendSaveDialog } from './save-dialog.ts'
import { lendShare } from './share.ts'

/** `copied`: after a whole copy of the account was written. */
export function completeWebView(copied: () => void): void {
  // It knows no downloads, and cancels every request for the full screen.
  plugSaveRefusal((isVideo) => toast(t(isVideo ? 'vid.saveApk' : 'vid.saveApkAny')))
  Object.defineProperty(document, 'fullscreenEnabled', { value: false })
  lendShare()
  if (shellOffers('ZelnaVault.exportOpen')) lendSaveDialog(copied)
}
