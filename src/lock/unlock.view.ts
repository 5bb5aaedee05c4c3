import type { StoredRecord } from '../vault/index.ts'

/** Stands before the core is up, its field disabled. */
export function openUnlockScreen(): void {}

/** The inner text once the password opened the record; null shows the damaged form, which ends only in a reset. */
export function unlockFlow(_record: StoredRecord | null): Promise<string> {
  throw new Error('not built yet')
}
