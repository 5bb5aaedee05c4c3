import { el } from '../../kit/index.view.ts'
import { state } from '../../state/state.ts'

/** This device stopped, and another one goes on with the account. */
export function updateMigratedBanner(): void {
  el('migBanner')!.classList.toggle('show', state.migrated)
}
