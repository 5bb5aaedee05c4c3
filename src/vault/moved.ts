import { markDirty } from '../base/screens.ts'
import { signal } from '../base/signal.ts'
import { state } from '../state/state.ts'

/** This device stopped, or lives again. */
export const migratedChanged = signal()

/** An account lives on one device at a time. The caller saves. */
export function setMigrated(migrated: boolean): void {
  state.migrated = migrated
  migratedChanged.emit()
  markDirty('chat', 'contacts')
}
