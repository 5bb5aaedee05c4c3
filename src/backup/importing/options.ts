/** Whether an import may begin: who may do it, and whether the person knows what it replaces. */
import { uiConfirm } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { run } from '../../state/run.ts'
import { acctAged, freshEmpty } from '../../store/index.ts'
import { amSecondary, storedRecord } from '../../vault/index.ts'
import { screens } from '../ports.ts'
import type { AdoptOptions } from './adopt.ts'

/** Null: the person keeps their account. */
export async function importOpts(opts: AdoptOptions = {}): Promise<AdoptOptions | null> {
  const fresh = freshEmpty()
  const asked = fresh && !acctAged(true) && screens.transferOpen()
  if (!asked && (await storedRecord()) && !(await uiConfirm(t('cf.importReplace'), { danger: true, ok: t('imp.replace') }))) return null
  return { ...opts, fresh }
}

/** The words that refuse it. Another tab that writes would go on with the old account over the new one. */
export async function importBlocked(): Promise<string | null> {
  const blocked = run._stateLoaded ? amSecondary() : (await storedRecord()) !== null
  return blocked ? t('tab.readonly') : null
}
