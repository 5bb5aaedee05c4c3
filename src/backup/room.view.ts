/** Whatever takes the account out of this device or into it. Loaded late. */
import { toast, uiAlert } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { sleep } from '../base/time.ts'
import { el } from '../kit/index.view.ts'
import { callsAllowed } from '../net/index.ts'
import { run } from '../state/run.ts'
import { importNewsTold, type ImportNews } from './importing/mark.ts'
import { wireMove } from './move/move.view.ts'
import { backupPassFlow } from './password.view.ts'
import { plugBackup } from './ports.ts'
import { realProgress } from './progress.view.ts'

export { exportAccount } from './exporting/export.view.ts'
export { importAccountFile } from './importing/container.ts'
export { exportAccountOptical, importAccountOptical, reactivate } from './move/move.view.ts'

const GREETS_MS = 15_000

/** What the import before this start left to say. */
export async function tellImport(news: ImportNews): Promise<void> {
  // Each device asks anew whether it may ring.
  const calls = callsAllowed() ? '' : ` ${t('rail.callsOff')}: ${t('set.title')}, ${t('set.tab.priv')}.`
  if (news === 'done') toast(`${t('imp.onlyHere')} ${t('bk.impGreets')}${calls}`, sleep(GREETS_MS))
  else await uiAlert(t('bk.impInterrupted'))
  importNewsTold()
}

export function wire(): void {
  plugBackup({
    backupPassFlow,
    transferOpen: () => !!el('mTransfer')?.classList.contains('show'),
    reload: () => location.reload(),
    // Behind the emergency password, typed in another tab, no question may keep this one on the screen.
    holdPage: (on) => void (onbeforeunload = on ? (event) => run._wiped || event.preventDefault() : null),
    progress: realProgress,
  })
  wireMove()
}
