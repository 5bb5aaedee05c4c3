import { uiAlert } from '../../base/screens.ts'
import { settingsKept } from '../../lock/index.ts'
import { run } from '../../state/run.ts'
import { vaultSettle } from '../../vault/index.ts'
import { screens } from '../ports.ts'
import type { Adopted } from './adopt.ts'

/** How every import ends: with the words for what went wrong, or in the account that came. */
export async function enterImported(adopted: Adopted): Promise<void> {
  if (!adopted.ok && adopted.err) await uiAlert(adopted.err)
  // Also one that was undone half-way: nothing of this page's memory may be written any more.
  if (!adopted.ok && !run.locking) return
  await Promise.all([vaultSettle(), settingsKept()])
  screens.reload()
}
