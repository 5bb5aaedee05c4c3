/**
 * The page's window is a browser with pieces missing. What the phone has instead goes behind the names that browsers have for
 * it, so that no feature needs to know where it runs.
 */
import { toast } from '../base/screens.ts'
import { shell, shellOffers } from '../base/shell.ts'
import { t } from '../base/text.ts'
import { plugTextShell, type NativeText } from '../kit/index.view.ts'
import { plugSaveRefusal } from '../media/index.view.ts'
import { lendSaveDialog } from './save-dialog.ts'
import { lendShare } from './share.ts'

/** `copied`: after a whole copy of the account was written. */
export function completeWebView(copied: () => void): void {
  // It knows no downloads, and cancels every request for the full screen.
  plugSaveRefusal((isVideo) => toast(t(isVideo ? 'vid.saveApk' : 'vid.saveApkAny')))
  Object.defineProperty(document, 'fullscreenEnabled', { value: false })
  const size = (method: string) => () => shell()!.call(`ZelnaA11y.${method}`) as Promise<NativeText>
  if (shellOffers('ZelnaA11y.claim')) plugTextShell({ android: { claim: size('claim'), get: size('get') } })
  lendShare()
  lendSaveDialog(copied)
}
